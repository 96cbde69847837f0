import type {MouseEvent} from 'react';

/** For the root of a layer over the app: a click in it would go on to the row that opened it. */
export const keepsClicks = {
  onClick: (event: MouseEvent) => event.stopPropagation(),
};
