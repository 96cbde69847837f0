import type * as fflate from 'fflate';

/** It builds its tables as it is evaluated, which can wait until the first copy. */
// eslint-disable-next-line @typescript-eslint/no-require-imports
export const zipLibrary = () => require('fflate') as typeof fflate;
