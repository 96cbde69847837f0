/** Whether the system ends the app while the user looks elsewhere. */
export const ENDS_UNSEEN = true;
