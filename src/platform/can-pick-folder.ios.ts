/** iOS ends the access with the app, and the file package keeps no bookmark by which to have it again. */
export const canPickFolder = false;
