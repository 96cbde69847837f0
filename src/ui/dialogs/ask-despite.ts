import {attempt} from '#/ui/errors/show-error';
import {focusNamed} from '#/ui/kit/named-figure';
import type {DialogButton} from './app-alert';
import {appAlert} from './app-alert';

export interface Proceeding {
  text: string;
  onPress: () => void;
  /** Raises what would refuse it, and writes nothing. */
  rehearse?: () => void;
}

export interface Help {
  advice?: string;
  /** Lead to what speaks against it, or take it away. */
  ways?: readonly DialogButton[];
  /** Says what to do in the form, and leads to the field. */
  mend?: string;
}

/**
 * Goes on at once, or after a question where something speaks against it. The way back comes first where there is
 * no better one: what is doubted is hardly ever right. What would be refused all the
 * same isn't offered: the refusal shows in the place of the question.
 */
export function askDespite(
  title: string,
  doubts: readonly string[],
  {rehearse, ...proceed}: Proceeding,
  {advice, ways = [], mend}: Help = {},
): void {
  if (doubts.length === 0) {
    proceed.onPress();
    return;
  }
  if (rehearse && !attempt(rehearse)) return;
  const message = advice ? [...doubts, advice] : doubts;
  const back: DialogButton = mend
    ? {text: mend, onPress: () => focusNamed(doubts.join(' '))}
    : {text: 'Вернуться', style: ways.length > 0 ? 'cancel' : undefined};
  const answers: DialogButton[] = [back, ...ways, {...proceed, style: 'destructive'}];
  appAlert(title, message.join('\n\n'), answers, {cancelable: true});
}
