/** The phone keeps the app's files by itself; a browser has to be asked. */
export function careForStorage(): void {}
