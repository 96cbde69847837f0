/** The longest pause within a hasty double tap. What changes under the finger waits as long, or shields itself. */
export const DOUBLE_TAP_MS = 350;
