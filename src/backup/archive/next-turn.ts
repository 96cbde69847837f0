/** Resolves once touches and drawing have had their turn. */
export function nextTurn(): Promise<void> {
  return new Promise(resolve => setTimeout(resolve));
}
