/*
 * Polls for computers that ask to be let in and opens LoginSheet for one request at a time. The
 * poller lives outside the component and remembers what was shown; three triggers lead to tick,
 * and what it finds goes to offer. A request found away from a tab waits in the poller until the
 * path changes.
 */
import {usePathname} from 'expo-router';
import {useEffect, useEffectEvent, useState} from 'react';
import {mayBeActive, onForeground} from '#/platform/app-state';
import {scopedKeloClient} from '#/server/clients';
import type {PortalRequest} from '#/server/formats/team/cabinet';
import {TAB_SCREENS} from '#/ui/tabs/tab-screens';
import {useWorkspace} from '#/ui/workspace/context';
import type {PollTrigger} from './login-poller';
import {createPortalLoginPoller, gapFor, POLL_MS, shouldPoll} from './login-poller';
import {LoginSheet} from './LoginSheet';

/**
 * The poller reads this when a poll starts, so it must be set before tick runs.
 */
let polledAccount: number | null = null;

// One for the process, so that no request opens twice. Nothing polls without an account.
const poller = createPortalLoginPoller(() => scopedKeloClient(polledAccount!).team);

/** Opens the sheet over a tab when a computer asks to be let into the cabinet. */
export function PortalLoginWatcher({onApproved}: {onApproved: () => void}) {
  const {account} = useWorkspace();
  const path = usePathname();
  const onTab = TAB_SCREENS.includes(path);
  const [open, setOpen] = useState<PortalRequest | null>(null);

  // Marking comes before opening, so a later poll skips this request even after the sheet has been
  // closed unanswered.
  const offer = useEffectEvent((request: PortalRequest | null) => {
    if (!request || open || !onTab || poller.wasShown(request.id)) return;
    poller.markShown(request.id);
    setOpen(request);
  });

  const tick = useEffectEvent((trigger: PollTrigger) => {
    const now = Date.now();
    if (!shouldPoll({account, active: mayBeActive(), onTab, trigger})) return;
    if (poller.canPoll(now, gapFor(trigger))) void poller.poll(now).then(found => offer(found));
  });

  // The order matters: the reset lifts the previous account's pause and gap, so that the start
  // trigger isn't held back by, say, a 403 that the other account met.
  useEffect(() => {
    polledAccount = account;
    poller.reset();
    tick('start');
  }, [account]);

  // Set up once per mount. tick is an effect event, so the timer still sees the current account
  // and path.
  useEffect(() => {
    const timer = setInterval(() => tick('timer'), POLL_MS);
    const stopWatching = onForeground(() => tick('foreground'));
    return () => {
      clearInterval(timer);
      stopWatching();
    };
  }, []);

  useEffect(() => offer(poller.pending(Date.now())), [path]);

  if (!open || account === null) return null;
  return (
    <LoginSheet
      key={open.id}
      request={open}
      api={() => scopedKeloClient(account).team}
      onApproved={onApproved}
      onClose={() => setOpen(null)}
    />
  );
}
