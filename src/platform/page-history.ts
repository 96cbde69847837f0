type OnBack = (goOn: () => void) => void;

/** Only a browser goes back by itself: the phone asks the layer or the screen that is on top. */
export function holdBack(_onBack: OnBack): () => void {
  return () => {};
}

/** Only a browser can take a page away by itself. */
export function holdPage(_onBack: OnBack): () => void {
  return () => {};
}
