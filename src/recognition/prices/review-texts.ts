import type {Quantity, ReviewRow} from '#/domain';
import {
  becomesNew,
  contradictsItself,
  formatRub,
  isRecognised,
  missingIn,
  normalizeUnit,
  perUnit,
  plural,
  pricePerUnit,
  unitsAgree,
  workNameKey,
} from '#/domain';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import type {DoubledNorm, ImportOutcome} from './apply-import';
import type {ImportPlan, SourceNames} from './price-import';
import type {ChangeCounts} from './review-row';
import {awaitsPrice, knownWork, NOWHERE, otherName} from './review-row';
import type {HeadingQuestion, PlaceQuestion} from './shared-answers';

/** What saving would do, and what the user is to look at; `open` rows wait for his answer. */
export function reviewSummary(
  rows: readonly ReviewRow[],
  {added, joined = 0, replaced}: ChangeCounts,
  open: ReadonlySet<ReviewRow>,
) {
  const counts = [
    ['новых', added],
    ['добавится в объект', joined],
    ['цена изменится', replaced],
    ['без изменений', rows.filter(({status}) => status === 'same').length],
  ] as const;
  const parts = counts.flatMap(([label, count]) => (count > 0 ? `${label} ${count}` : []));
  const unclear = [...open].filter(({flags}) => flags.includes('low_confidence')).length;
  return {
    summary:
      rows.length > 0
        ? [parts.join(' · '), 'Галка - сохранить строку, тап по строке - поправить.']
            .filter(Boolean)
            .join('. ')
        : 'Работ не нашлось.',
    unclear: unclear > 0 && `Плохо читается: ${unclear}. Сверьте цену в подсвеченных строках.`,
    unanswered:
      open.size > 0 && `Нужен ваш ответ: ${open.size}. Без ответа эти работы не сохранятся.`,
  };
}

/** A model may read a price without its work, and the user may clear the name. */
export function rowTitle({name}: ReviewRow): string {
  return name.trim() || 'Без названия';
}

export function statusTitle(row: ReviewRow): string {
  const {status, candidate, current, price, accept, isWanted} = row;
  if (!accept && isWanted === false) return 'Не сохранится';
  if (status === 'new') return 'Новая';
  if (row.places && !isRecognised(row)) return 'Какая из них?';
  if (status === 'change' && price === current?.price) return 'Без изменений';
  if (status === 'change') return isRecognised(row) ? 'Цена изменится' : 'Та же работа?';
  return candidate ? `Похожа на «${candidate.name}»` : 'Без изменений';
}

export function rowWarnings(row: ReviewRow): string[] {
  const {flags, name} = row;
  const missing = missingIn(row);
  const warnings = [
    missing.includes('name') && (name.trim() ? 'Назовите иначе' : 'Впишите название'),
    flags.includes('low_confidence') && 'Проверьте - плохо читается',
    flags.includes('big_change') && 'Цена сильно другая',
    missing.includes('unit') && 'Какая единица?',
  ];
  return warnings.filter(warning => warning !== false);
}

/** What the user has to put right before the row can be saved. */
export function rowTrouble({refusal}: ReviewRow, disputed: boolean): string | null {
  if (disputed) return 'Другая строка даёт этой же работе другую цену. Оставьте одну из них.';
  return refusal ?? null;
}

export function variantsTitle({incoming}: ReviewRow): string {
  const what = contradictsItself(incoming) ? 'Цен несколько' : 'В файлах разная цена';
  return `${what} - нажмите нужную:`;
}

/** What the user has said of a row that resembles a known work. */
export function answerTitle({accept, isWanted, asNew, candidate}: ReviewRow): string {
  if (!accept && isWanted === false) return 'Не сохранится';
  return asNew ? 'Будет новой работой' : `Обновится «${candidate?.name}»`;
}

/** Says under which heading the source has the work, where that tells it from the known one. */
export function otherWorkTitle(row: ReviewRow): string {
  const name = otherName(row);
  const isTold = row.current !== null && workNameKey(name) !== workNameKey(row.current.name);
  return isTold ? `Другая работа: «${name}»` : 'Это другая работа';
}

const isDearer = ({price, current, candidate}: ReviewRow) =>
  price > ((current ?? candidate)?.price ?? 0);

export function sameWorkTitle(row: ReviewRow): string {
  return isDearer(row) ? 'Та же работа подорожала' : 'Та же работа подешевела';
}

const worksCounted = (count: number) => `${count} ${plural(count, 'работа', 'работы', 'работ')}`;

export function headingTitle({heading, rows}: HeadingQuestion): string {
  return `«${heading}»: ${worksCounted(rows.length)} уже есть в прайсе по другой цене`;
}

/** Names the file as well, where several are asked about. */
export function placeTitle({rows}: PlaceQuestion, files: SourceNames): string {
  const file = rows[0]?.incoming.src?.map(n => files[n]).join(', ');
  return [file, `К чему относятся эти работы? ${named(rows)}`].filter(Boolean).join('. ');
}

export function placeLabel(heading: string): string {
  return heading === NOWHERE ? 'Ни к чему из этого' : heading || 'Без раздела';
}

export function unitTitle(count: number): string {
  return `Без единицы: ${worksCounted(count)}. Какую взять для всех?`;
}

export const LIKELY_UNITS = 'Как у похожих работ';

export function headingAnswers({heading, rows}: HeadingQuestion) {
  const changed = rows.every(isDearer) ? 'подорожали' : 'по новой цене';
  return [
    {value: 'same' as const, label: `Те же работы ${changed}`},
    {value: 'other' as const, label: `Другие работы: «… (${heading})»`},
  ];
}

/** Until it is known which work the row is, nobody has said what its price is for. */
const lacksUnit = (row: ReviewRow) => knownWork(row) === null && row.flags.includes('bad_unit');

export function priceLine(row: ReviewRow): string {
  if (awaitsPrice(row)) return 'Какая цена верная?';
  if (row.flags.includes('no_price')) return 'Цены нет - впишите';
  if (lacksUnit(row)) return formatRub(row.price);
  const updated = knownWork(row);
  if (!updated || updated.price === row.price) return pricePerUnit(row);
  return `${formatRub(updated.price)} → ${pricePerUnit({price: row.price, unit: updated.unit})}`;
}

/** With the quantity `before`, where the user has that norm already. */
export function normLine(norm: ImportPlan['norms'][number], before?: Quantity): string {
  const {work_name, material_name, qty_per_unit} = norm;
  const change = before === undefined ? '' : `${qtyToInput(before)} → `;
  return `${work_name}: ${material_name} - ${change}${qtyToInput(qty_per_unit)} на единицу`;
}

export function priceLabel(row: ReviewRow): string {
  return lacksUnit(row) ? 'Цена, ₽' : `Цена ${perUnit(row.unit)}, ₽`;
}

/** Says that the units differ, where they do: a price for a metre is none for a piece. */
export function unitWarning({candidate, incoming}: ReviewRow): string | null {
  const written = incoming.unit.trim();
  if (!candidate || unitsAgree(written, candidate.unit)) return null;
  return `Единица другая: в источнике «${written}», в прайсе «${candidate.unit}».`;
}

/** What the source calls the work, when the row bears another name. */
export function sourceName(row: ReviewRow): string | null {
  const {name, incoming} = row;
  const written = incoming.name.trim();
  if (written === name.trim() || (!written && becomesNew(row))) return null;
  return [`В источнике: «${written}»`, incoming.unit.trim()].filter(Boolean).join(', ');
}

export const READING_LOST = {
  title: 'Уйти без прайса?',
  text: 'Что ещё не прочитано, придётся разбирать заново.',
};

interface PartsRead {
  done: number;
  total: number;
}

/** A long price list is read in parts. */
export function partsRead({done, total}: PartsRead): string {
  return `Прочитано частей: ${done} из ${total}`;
}

export function unreadWarning(parts: PartsRead): string {
  return `${partsRead(parts)}. Работ из остальных здесь нет.`;
}

const MOST_NAMED = 5;

function named(rows: readonly ReviewRow[]): string {
  const names = rows.slice(0, MOST_NAMED).map(row => `«${rowTitle(row)}»`);
  const more = rows.length - names.length;
  return names.join(', ') + (more > 0 ? ` и ещё ${more}` : '');
}

/** What the owner has edited in the spreadsheet and saving will not take over. */
export function templateWarnings(rows: readonly ReviewRow[]): string[] {
  const known = rows.filter(({current}) => current !== null);
  const unpriced = known.filter(({flags}) => flags.includes('no_price'));
  const renamed = known.filter(row => {
    const unit = row.incoming.unit.trim();
    return sourceName(row) !== null || (unit !== '' && normalizeUnit(unit) !== row.unit);
  });
  return [
    ...(unpriced.length > 0
      ? [`Цена пуста или не читается, останется прежняя: ${named(unpriced)}.`]
      : []),
    ...(renamed.length > 0
      ? [
          `Из файла беру только цены, названия и единицы меняются в самом прайсе: ${named(renamed)}.`,
        ]
      : []),
  ];
}

/** The rows that couldn't be saved or have no answer yet: their cards say why. */
export function leftToAnswer(rows: readonly ReviewRow[]): string {
  return `Ждут вас: ${named(rows)}. Причина - на карточке.`;
}

function doubledNorms(doubled: readonly DoubledNorm[]): string[] {
  if (doubled.length === 0) return [];
  const lines = doubled
    .slice(0, MOST_NAMED)
    .map(({work, material, known}) => `• ${work}: «${material}» (уже есть «${known}»)`);
  const more = doubled.length > MOST_NAMED ? [`и ещё ${doubled.length - MOST_NAMED}`] : [];
  const said = 'Не добавлены нормы, с которыми похожий материал списывался бы дважды:';
  return [[said, ...lines, ...more].join('\n')];
}

/** What has been saved; `onObjects` prices of objects have followed. */
export function importSummary(
  outcome: ImportOutcome,
  onObjects: number,
  hasObjects: boolean,
): string {
  const counts = [
    ['новых работ', outcome.added],
    ['цен изменено', outcome.replaced],
    ['материалов добавлено', outcome.materials],
    ['норм расхода', outcome.norms],
    ['обновлено на объектах', onObjects],
  ] as const;
  const lines = counts.flatMap(([label, count]) => (count > 0 ? `${label}: ${count}` : []));
  const isForObjects = outcome.added > 0 && hasObjects;
  return [
    lines.join('\n') || 'Изменений нет',
    ...doubledNorms(outcome.doubled ?? []),
    ...(isForObjects
      ? ['Новые работы подтянутся в объекты кнопкой «Подтянуть» в прайсе объекта.']
      : []),
  ].join('\n\n');
}
