/** Only a browser can take a page away by itself. */
export function holdPage(_onBack: (goOn: () => void) => void): () => void {
  return () => {};
}
