let code: number | null = null;

/** A page is no installed package. */
export function buildCode(): number | null {
  return code;
}

/** Lets the page pass for an installed build. */
export function handInBuildCode(installed: number | null): void {
  code = installed;
}
