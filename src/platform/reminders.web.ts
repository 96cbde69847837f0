const nothing = () => Promise.resolve();

/** A browser shows nothing while the app is closed. */
export const reminders = {
  areShown: false,
  cancel: nothing,
  ensureChannel: nothing,
  schedule: nothing,
};
