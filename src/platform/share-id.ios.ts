/** An iPhone forgets a share once it was taken. */
export function shareId(): undefined {}
