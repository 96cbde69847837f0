const CODE_LENGTH = 10;
const LONGEST_TYPED = 16;

/** What the field keeps of the typed text. */
export function typedPortalCode(text: string): string {
  return text
    .toUpperCase()
    .replace(/[^A-Z0-9-]/g, '')
    .slice(0, LONGEST_TYPED);
}

/** All else about a code is the server's to judge. */
export function isWholePortalCode(typed: string): boolean {
  return typed.replaceAll('-', '').length === CODE_LENGTH;
}

// Not a parameter of the route: that would stay in the browser's history.
let scanned: string | null = null;

export function putScannedPortalCode(code: string): void {
  scanned = code;
}

export function takeScannedPortalCode(): string | null {
  const code = scanned;
  scanned = null;
  return code;
}
