// When a bill first went out doesn't travel to the owner's other devices, where the customer would get a new delay
// with each version. But the ids of its lines do: bits that are random in others tell the minute.

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** As many as the bits tell apart, some thirty years. */
const MINUTES = 2 ** 24;

export function tellFirstSent(lineId: string, at: string): string {
  const minute = Math.floor(Date.parse(at) / MINUTE) % MINUTES;
  const bits = minute.toString(16).padStart(6, '0');
  const [start, variant, end] = [lineId.slice(0, 15), lineId.slice(18, 20), lineId.slice(23)];
  return start + bits.slice(0, 3) + variant + bits.slice(3) + end;
}

/** Null where the time can't be that of a sending: an earlier release wrote the line. */
export function toldFirstSent(
  lineId: string,
  {to, sentAt}: {to: string; sentAt: string},
): string | null {
  const told = parseInt(lineId.slice(15, 18) + lineId.slice(20, 23), 16);
  const last = Math.floor(Date.parse(sentAt) / MINUTE);
  const at = (last - ((last - told) % MINUTES)) * MINUTE;
  // No bill goes out before its last day, which begins earlier in the east.
  return at >= Date.parse(to) - DAY ? new Date(at).toISOString() : null;
}
