/** The widest the app gets: in a desktop window it stands as a large phone. */
export const WIDEST_COLUMN = 480;
