/** Here live regions speak for themselves. */
export function announce(_text: string): void {}
