/** The widest the app gets: on a phone it has the whole screen. */
export const WIDEST_COLUMN = Infinity;
