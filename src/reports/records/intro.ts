import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';

/**
 * The text for the customer, above the table. A composed one is made from the lines each time, so that it
 * can't name another total than the table.
 */
export type Intro = {typed: string} | 'composed';

export const NO_INTRO: Intro = {typed: ''};

const SETTING = 'report_intros';

/** By report. */
const readIntros = (db: Database) =>
  (storedJson(getSetting(db, SETTING)) ?? {}) as Partial<Record<string, Intro>>;

export function reportIntro(db: Database, reportId: string): Intro {
  return readIntros(db)[reportId] ?? NO_INTRO;
}

export function storeIntro(db: Database, reportId: string, intro: Intro, deps: ServiceDeps): void {
  const {[reportId]: before, ...others} = readIntros(db);
  const isEmpty = intro !== 'composed' && !intro.typed;
  if (isEmpty && !before) return;
  setSetting(db, SETTING, JSON.stringify(isEmpty ? others : {...others, [reportId]: intro}), deps);
}
