/** The paths of the five tabs: only there may something open that the user didn't ask for. */
export const TAB_SCREENS: readonly string[] = ['/', '/objects', '/warehouse', '/output', '/more'];
