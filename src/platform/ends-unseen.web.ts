/** A page is closed by the user alone. */
export const ENDS_UNSEEN = false;
