type OnBack = (goOn: () => void) => void;

/** Who holds the page, the latest last: he alone hears of the browser's Back. */
let holders: readonly OnBack[] = [];

/** Until it is let go, the browser's own Back only calls `onBack`, with the way to go back after all. */
export function holdBack(onBack: OnBack): () => void {
  // Missing in older browsers, whose Back can't be held.
  const {navigation} = window as {navigation?: Navigation};
  const held = navigation?.currentEntry?.index ?? 0;

  const letGo = () => {
    holders = holders.filter(holder => holder !== onBack);
    navigation?.removeEventListener('navigate', stay);
  };
  const stay = (event: NavigateEvent) => {
    const {index, key} = event.destination;
    if (event.navigationType !== 'traverse' || index >= held) return;
    if (!event.cancelable || holders.at(-1) !== onBack) return;
    event.preventDefault();
    onBack(() => {
      letGo();
      navigation?.traverseTo(key);
    });
  };
  holders = [...holders, onBack];
  navigation?.addEventListener('navigate', stay);
  return letGo;
}

/** As `holdBack`, and the browser asks before it closes the tab. */
export function holdPage(onBack: OnBack): () => void {
  const letGo = holdBack(onBack);
  window.addEventListener('beforeunload', refuse);
  return () => {
    letGo();
    window.removeEventListener('beforeunload', refuse);
  };
}

const refuse = (event: Event) => event.preventDefault();
