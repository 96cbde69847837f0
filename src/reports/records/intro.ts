import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';

/**
 * The text for the customer, above the table. A composed one is made from the lines each time, so that it
 * can't name another total than the table.
 */
export type Intro = TypedIntro | 'composed';

interface TypedIntro {
  typed: string;
  /** The composed text that the user has changed. What he left of it goes on following the lines. */
  over?: string;
}

export const NO_INTRO: Intro = {typed: ''};

const labelOf = (line: string) => line.split(':')[0];

/** The intro as it reads now. `compose` gives what the lines make of it; empty while there are none. */
export function introNow(intro: Intro, compose: () => string): string {
  if (intro === 'composed') return compose();
  const {typed, over} = intro;
  const composed = over && compose();
  if (!over || !composed || composed === over) return typed;
  const [was, now] = [over.split('\n'), composed.split('\n')];
  const follow = (line: string) => {
    const place = was.indexOf(line);
    if (place <= 0) return place < 0 ? line : now[0]!;
    return now.slice(1).filter(other => labelOf(other) === labelOf(line));
  };
  return typed.split('\n').flatMap(follow).join('\n');
}

export function typedIntro(before: Intro, typed: string, compose: () => string): Intro {
  const over = before === 'composed' ? '' : before.over;
  return over === undefined || !typed ? {typed} : {typed, over: compose() || over};
}

const SETTING = 'report_intros';

/** By report. */
const readIntros = (db: Database) =>
  (getJsonSetting(db, SETTING) ?? {}) as Partial<Record<string, Intro>>;

export function reportIntro(db: Database, reportId: string): Intro {
  return readIntros(db)[reportId] ?? NO_INTRO;
}

export function storeIntro(db: Database, reportId: string, intro: Intro, deps: ServiceDeps): void {
  const {[reportId]: before, ...others} = readIntros(db);
  const isEmpty = intro !== 'composed' && !intro.typed;
  if (isEmpty && !before) return;
  setJsonSetting(db, SETTING, isEmpty ? others : {...others, [reportId]: intro}, deps);
}
