/** The router draws no sheets in a browser: there it is a page with a header, which leads back. */
export const sheetOptions = {};
