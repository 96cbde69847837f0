// A browser shows no notifications, so it has neither channels nor a permission.
const nothing = () => Promise.resolve(null);

export const ensureNotifyChannels = nothing;
export const readPermission = nothing;
export const askPermission = nothing;
export const openAppSettings = nothing;

export function presentInForeground(): void {}
