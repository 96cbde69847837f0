/**
 * True where the browser offers a folder picker to the page.
 */
export const canPickFolder = 'showDirectoryPicker' in window;
