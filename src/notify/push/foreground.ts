/** The app that is open asks about a sign-in from a computer by itself. */
export function foregroundBehavior(data: unknown): {banner: boolean; sound: boolean} {
  const isAnnounced = (data as {group?: unknown} | null | undefined)?.group !== 'pc_login';
  return {banner: isAnnounced, sound: isAnnounced};
}
