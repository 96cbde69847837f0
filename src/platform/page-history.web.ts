/**
 * Until it is let go, the browser asks before it closes the tab, and its own Back leads nowhere:
 * the page comes forward again, and `onBack` gets the way to go back after all.
 */
export function holdPage(onBack: (goOn: () => void) => void): () => void {
  // Browsers without it tell no one where in their history the page stands.
  const {navigation} = window as {navigation?: Navigation};
  const place = () => navigation?.currentEntry?.index ?? 0;
  const held = place();

  const letGo = () => {
    window.removeEventListener('beforeunload', refuse);
    window.removeEventListener('popstate', comeBack, true);
  };
  const comeBack = (event: PopStateEvent) => {
    const steps = place() - held;
    if (steps >= 0) return;
    // Or the router would follow.
    event.stopImmediatePropagation();
    window.history.go(-steps);
    onBack(() => {
      letGo();
      window.history.go(steps);
    });
  };
  window.addEventListener('beforeunload', refuse);
  window.addEventListener('popstate', comeBack, true);
  return letGo;
}

const refuse = (event: BeforeUnloadEvent) => event.preventDefault();
