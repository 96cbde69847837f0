/** The key that secret settings are sealed with, as the device's protected storage knows it. */
export const CIPHER_KEY = {name: 'settings-cipher-key', bytes: 32};
