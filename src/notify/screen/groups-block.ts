/*
 * Turns the stored view, the sign-in and the phone's push state into plain data for the screen,
 * touching neither the database nor React. Availability is worked out once per channel and then
 * applied to the groups.
 */
import type {LocalPushState, PrefsView} from '#/notify/prefs/view';
import {channelAvailability, pushHint} from '#/notify/prefs/view';
import {DELIVERY_CHANNELS} from '#/server/formats/notify';

const LABELS = {phone: 'Телефон', max: 'MAX', email: 'Почта'};

export interface BlockState {
  view: PrefsView;
  signedIn: boolean;
  localPush: LocalPushState;
  platform: string;
}

/** What the screen shows of the server's notifications. */
export function groupsBlock({view, signedIn, localPush, platform}: BlockState) {
  const channels = DELIVERY_CHANNELS.map(channel => ({
    channel,
    ...channelAvailability(channel, view.channels, signedIn),
  }));
  const {show, installRustore} = pushHint(localPush, view.push);
  // Signed out, MAX and email give the same hint, and the Set keeps it from showing twice.
  return {
    hints: [...new Set(channels.flatMap(({hint}) => hint ?? []))],
    noPush: show,
    // Nowhere else can it be installed.
    offersRustore: installRustore && platform === 'android',
    groups: view.groups.map(group => ({
      ...group,
      switches: channels.map(({channel, enabled}) => ({
        channel,
        label: LABELS[channel],
        on: enabled && group[channel],
        enabled,
      })),
    })),
  };
}

/**
 * Derived from the result, so the card's props follow whatever groupsBlock returns.
 */
export type ShownGroup = ReturnType<typeof groupsBlock>['groups'][number];
