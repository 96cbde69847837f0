const nothing = () => Promise.resolve();

/** A browser shows nothing while the app is closed. */
export const reminders = {
  areShown: false,
  cancel: nothing,
  isPermitted: () => Promise.resolve(false),
  ensureChannel: nothing,
  schedule: nothing,
};
