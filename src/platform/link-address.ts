/** A link that wasn't opened; the message is for the user. */
export class LinkError extends Error {
  override name = 'LinkError';
}

/** Links come from the server, too: any other scheme could run a script or steer another app. */
export function checkOpenable(address: string): void {
  if (!/^(https?:\/\/|mailto:)/i.test(address)) throw new LinkError('Такую ссылку открыть нельзя.');
}
