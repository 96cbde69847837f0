/** The system's own. */
export const backButton = undefined;
