import type {Database} from '#/db/database';
import type {cashOps} from '#/db/schema/ledger';
import {mapById} from '#/domain';
import {namedExpense} from '#/ledger/money/named-expense';
import type {BrigadeMark} from './brigade-map';
import {readBrigadeMap} from './brigade-map';

/** «Ашоту» is «Ашот», «Павлу» is «Павел», «электрикам» are «Электрики», and «дома» is no «Дима». */
const nameStem = (word: string) =>
  word.replace(/(?<=..)(?:[аеиоуыэюяйм]+|ь)$/, '').replace(/ел$/, 'л');

const stemsOf = (text: string): string[] =>
  (
    text
      .toLowerCase()
      .replaceAll('ё', 'е')
      .match(/[a-zа-я]{3,}/g) ?? []
  )
    .map(nameStem)
    .filter(stem => stem !== 'бригад');

/** The one crew at work that these words name, if only as «бригада»; none is guessed where they may mean several. */
export function crewNamed(db: Database, words: string): BrigadeMark | null {
  const said = new Set(stemsOf(words));
  const crews = mapById([...readBrigadeMap(db).values()].flat());
  const scored = [...crews.values()]
    .filter(({invite}) => !invite)
    .map(crew => ({crew, score: stemsOf(crew.name).filter(stem => said.has(stem)).length}))
    .sort((a, b) => b.score - a.score);
  const [best, next] = scored;
  if (!best) return null;
  const isOnly = !next && /бригад/i.test(words);
  return isOnly || best.score > (next?.score ?? 0) ? best.crew : null;
}

/** The crew whose payout an expense may be. A new one stands as fuel until another category is chosen. */
export function crewPaidBy(
  db: Database,
  {kind, category, note}: Pick<typeof cashOps.$inferInsert, 'kind' | 'category' | 'note'>,
): BrigadeMark | null {
  const words = note ?? '';
  const isMeant = category === 'other' || (category === 'fuel' && namedExpense(note) !== 'fuel');
  return kind === 'out' && isMeant ? crewNamed(db, words) : null;
}
