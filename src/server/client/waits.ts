/** How long the phone waits for an answer; the server has to be done by then. */
export const ANSWER_MS = 90_000;
/** For calls that carry documents, their photos or feedback. */
export const DOCUMENT_ANSWER_MS = 180_000;
