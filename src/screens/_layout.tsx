export {RootLayout as default} from '#/shell/start/RootLayout';

/** A screen opened by a link has the tabs under it. */
export const unstable_settings = {anchor: '(tabs)'};
