/*
 * Shows an alert about blocked objects, with buttons that release some of them, and logs every
 * marker of the notice. Failing to read the notice counts as having none, while a failed release
 * is shown to the user.
 */
import {appDb} from '#/db/app-db';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';
import {showError} from '#/ui/errors/show-error';
import type {LegacyMarker, LegacyNotice} from './legacy-markers';
import {legacyNotice, markerName, releaseLegacyMarker} from './legacy-markers';

const MOST_RELEASE_BUTTONS = 2;

/**
 * Set only once a notice is found, so a call that finds none leaves the next one free to look.
 */
let warned = false;

/** Tells of objects that an earlier release left blocked, once a start. */
export function warnLegacy(): void {
  const notice = warned ? null : readNotice();
  if (!notice) return;
  warned = true;
  const {title, message, markers} = notice;
  console.warn('team legacy', markers.map(({phase, object_id}) => `${phase} ${object_id}`).join());
  // Of three releasable markers, the third gets no button.
  const releasable = markers.filter(marker => marker.releasable).slice(0, MOST_RELEASE_BUTTONS);
  appAlert(title, message, [...releasable.map(releaseButton), {text: 'Понятно', style: 'cancel'}]);
}

function readNotice(): LegacyNotice | null {
  try {
    return legacyNotice(appDb);
  } catch {
    return null;
  }
}

function releaseButton(marker: LegacyMarker): DialogButton {
  return {
    text: `Снять блокировку ${markerName(marker)}`,
    onPress() {
      try {
        releaseLegacyMarker(appDb, marker.id);
      } catch (error) {
        showError(error);
      }
    },
  };
}
