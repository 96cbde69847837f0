/*
 * Catches what its children throw while rendering and shows an explanation in their place, with
 * one button to try again and one to leave. The failure in the state decides which of the two is
 * drawn.
 */
import type {ReactNode} from 'react';
import {Component} from 'react';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {leave} from '#/ui/navigation/leave';
import {describeError} from './error-texts';

type ScreenBoundaryState = {failure: {error: unknown} | null};

/** One bad record must not take the app down: its screen says so and offers ways on. */
export class ScreenBoundary extends Component<{children: ReactNode}, ScreenBoundaryState> {
  override state: ScreenBoundaryState = {failure: null};

  static getDerivedStateFromError(this: void, error: unknown): ScreenBoundaryState {
    // Wrapped in an object, so that even a thrown null or undefined counts as a failure in
    // `render`.
    return {failure: {error}};
  }

  override render() {
    const {failure} = this.state;
    if (!failure) return this.props.children;
    // Clearing the failure renders the children anew; if they throw again, this screen returns.
    return (
      <EmptyScreen title="Экран не открылся" hint={describeError(failure.error).message}>
        <Button title="Попробовать ещё раз" onPress={() => this.setState({failure: null})} />
        <Button title="Назад" kind="secondary" onPress={() => leave('/')} />
      </EmptyScreen>
    );
  }
}
