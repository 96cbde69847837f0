/**
 * In a browser the server is the page's own origin.
 */
export const serverOrigin = location.origin;
