/** Identifies the evening's reminder of receipts not entered yet. */
export const EVENING_ID = 'evening-receipts';
