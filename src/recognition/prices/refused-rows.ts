import {refusalOf} from '#/db/domain-error';
import type {ReviewRow, WorkRef} from '#/domain';
import {becomesNew, disputedRows, formatRub, isSettled, mapById, WorkIndex} from '#/domain';
import {priceToStore} from '#/ledger/prices/work-types';
import {knownWork} from './review-row';

/**
 * The accepted rows that can't be saved: the price list has changed since the review opened, or the user
 * has given a name or a price that won't do. Each is set against the list as it is now and says why.
 */
export function refusedRows(rows: readonly ReviewRow[], refs: readonly WorkRef[]): ReviewRow[] {
  // A new work may bear the name of one that was joined to another.
  const known = new WorkIndex(refs.map(({other_names: _, ...ref}) => ref));
  const byId = mapById(refs);
  const disputed = disputedRows(rows);
  return rows
    .filter(row => row.accept)
    .flatMap(row => {
      // The screen says of these what is wrong, for as long as it is.
      if (disputed.has(row)) return row;
      const impossible = refusalOf(() => priceToStore(row.price));
      if (impossible) return {...row, refusal: impossible};
      return (becomesNew(row) ? ifNameIsTaken(row, known) : ifWorkHasChanged(row, byId)) ?? [];
    });
}

/** What goes on waiting for the user while the other rows are saved. */
export function restOfRows(rows: readonly ReviewRow[], refused: readonly ReviewRow[]): ReviewRow[] {
  const refusedByKey = new Map(refused.map(row => [row.key, row]));
  return rows.flatMap(row => refusedByKey.get(row.key) ?? (isSettled(row) ? [] : row));
}

function ifNameIsTaken(row: ReviewRow, known: WorkIndex<WorkRef>): ReviewRow | null {
  const namesake = known.named(row);
  if (!namesake) return null;
  return {
    ...row,
    status: 'similar',
    candidate: namesake,
    score: 1,
    accept: false,
    isWanted: undefined,
    asNew: false,
    refusal: `«${namesake.name}» уже есть в прайсе: обновите её или назовите новую иначе.`,
  };
}

function ifWorkHasChanged(row: ReviewRow, byId: ReadonlyMap<string, WorkRef>): ReviewRow | null {
  const work = knownWork(row);
  const now = work && byId.get(work.id);
  if (now && [work.price, row.price].includes(now.price)) return null;
  if (now) {
    const place = row.current ? {current: now} : {candidate: now};
    return {...row, ...place, refusal: `Цену уже поменяли: сейчас ${formatRub(now.price)}.`};
  }
  return {
    ...row,
    ...{status: 'new', current: null, candidate: null, accept: false, isWanted: undefined},
    refusal: 'Работу удалили, пока шла проверка. Поставьте галку, чтобы добавить её снова.',
  };
}
