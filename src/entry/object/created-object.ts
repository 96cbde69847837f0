/** Hands an object made on the way back to the form that sent the user to make it. */
let created: string | null = null;

export function rememberCreatedObject(id: string): void {
  created = id;
}

export function takeCreatedObject(): string | null {
  const id = created;
  created = null;
  return id;
}
