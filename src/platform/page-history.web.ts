import {createMemoryHistory as routersHistory} from 'expo-router/build/fork/createMemoryHistory';

type OnBack = (goOn: () => void) => void;

/** A step beyond the entries that the browser has kept is never answered. */
const LONGEST_STEP_MS = 5000;

/** The browser is following a screen that has closed already: that step is not the user's Back. */
let following = false;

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
    if (following || event.navigationType !== 'traverse' || index >= held) return;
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

/**
 * The router gets this in place of its own (metro.config.js), which waits only 100 ms for the browser
 * to follow it back. It takes a later answer for the user's Back and closes what he has opened since.
 */
export function createMemoryHistory(): ReturnType<typeof routersHistory> {
  const history = routersHistory();
  const listen = history.listen.bind(history);
  const go = history.go.bind(history);
  history.listen = onBack => listen(() => following || onBack());
  history.go = steps => {
    const going = go(steps);
    return going && Promise.all([going, browserFollowed()]).then(() => {});
  };
  return history;
}

function browserFollowed(): Promise<void> {
  following = true;
  return new Promise(resolve => {
    const done = () => {
      following = false;
      clearTimeout(timer);
      window.removeEventListener('popstate', done);
      resolve();
    };
    const timer = setTimeout(done, LONGEST_STEP_MS);
    window.addEventListener('popstate', done);
  });
}
