/** Whether the app can keep writing into a folder that the user has picked. */
export const canPickFolder: boolean = true;
