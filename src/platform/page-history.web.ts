import {createMemoryHistory as routersHistory} from 'expo-router/build/fork/createMemoryHistory';

type OnBack = (goOn: () => void) => void;

/** A step beyond the entries that the browser has kept is never answered. */
const LONGEST_STEP_MS = 5000;

/** The browser is following a screen that has closed already: that step is not the user's Back. */
let following = false;

interface Holder {
  /** Where in the browser's history it began: only steps to before it concern it. */
  since: number;
  onBack: OnBack;
}

/** The latest last: he hears of the browser's Back first, and the others once he lets it go on. */
let holders: readonly Holder[] = [];

/** Until it is let go, the browser's own Back only calls `onBack`, with the way to go back after all. */
export function holdBack(onBack: OnBack): () => void {
  const holder = {since: place(), onBack};
  // A screen that opens with something to hold does so before the router has made its entry.
  setTimeout(() => {
    holder.since = place();
  });
  if (holders.length === 0) navigation()?.addEventListener('navigate', askHolders);
  holders = [...holders, holder];
  return () => release(holder);
}

function release(holder: Holder): void {
  holders = holders.filter(other => other !== holder);
  if (holders.length === 0) navigation()?.removeEventListener('navigate', askHolders);
}

/** Missing in older browsers, whose Back can't be held. */
const navigation = () => (window as {navigation?: Navigation}).navigation;

const place = () => navigation()?.currentEntry?.index ?? 0;

function askHolders(event: NavigateEvent): void {
  const {index, key} = event.destination;
  if (following || event.navigationType !== 'traverse' || !event.cancelable) return;
  for (let last = holders.at(-1); last && index < last.since; last = holders.at(-1)) {
    const asked = last;
    // On a screen that is closing already he lets it go on at once.
    let goesOn = false;
    asked.onBack(() => {
      goesOn = true;
      release(asked);
      if (event.defaultPrevented) navigation()?.traverseTo(key);
    });
    if (!goesOn) return event.preventDefault();
  }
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
