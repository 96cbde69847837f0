import type {ReactNode} from 'react';
import {UUID_SHAPE} from '#/server/formats/team/values';
import {NoSuchScreen} from './NotFoundScreen';

type ScreenOfProps = {ids: readonly (string | undefined)[]; children: ReactNode};

/** A screen that asks the server about what its address names: one with a slip in an id leads nowhere. */
export function ScreenOf({ids, children}: ScreenOfProps) {
  return ids.every(id => !id || UUID_SHAPE.test(id)) ? children : <NoSuchScreen />;
}
