/*
 * Words the margin for the screen: the explanation of how it is counted, the grid of a period, the
 * line of one object and the notes on what no object holds. The figures arrive already counted, in
 * kopecks, and are only added, subtracted and formatted here. The notes compare a period's total
 * with the rows of its objects, so both have to be read for the same period.
 */
import type {Money} from '#/domain';
import {formatRub, kopecks, sumKopecks} from '#/domain';
import type {PeriodMoney} from './home-money';
import type {ObjectMargin} from './margin';

export const MARGIN_QUESTION = 'Как считается маржа?';
export const MARGIN_TITLE = 'Как считается маржа';
export const NO_MARGIN_ROWS = 'За этот период работ и списаний нет.';

const RULES = [
  'Маржа = выручка − себестоимость списанного материала. Материал, который вы перепродаёте заказчику, - это выручка по отчёту, его закупочная цена - расход.',
  'Закупка (чек, приход) в маржу не идёт: деньги уходят в «Деньги» (ДДС), материал - на склад. Прочие расходы (помощник, топливо, вывоз мусора) маржу тоже не уменьшают: они только в «Деньгах».',
  'В себестоимость материал попадает, когда списан: по нормам при проведении выработки, вручную («Списание») или «+ Материал со склада» в отчёте. Цена - средняя на момент списания; материал заказчика - 0 ₽. Многоразовый инструмент (коронка, бур) - долей цены за использование на объекте.',
  'Списали раньше прихода - себестоимость пока по прежней цене (не было её - 0 ₽), а с приходом встанет по его цене.',
];
/**
 * Puts into words what periodMoney counts: work by its own day, and the rest of a report by the
 * last day of the report's period. A change to that rule has to be made here too.
 */
const OF_MONTH =
  'На Главной - за текущий месяц. Выручка = работы, сделанные в этом месяце (по факту), плюс наценка и материал, проданный заказчику, - по отчётам, чей период кончился в этом месяце. Маржа = выручка − закупочная цена списанного материала (и расходка суммой, если выбран такой режим).';
const OF_OBJECT =
  'В объекте - за всё время. Выручка - по отправленным отчётам (работы и материал заказчику), сделанное без отчёта - по факту. Долг заказчика = отправленные отчёты − получено от него; сделанное без отчёта ещё не долг.';

export function marginExplanation(scope: 'month' | 'object'): string {
  return [...RULES, scope === 'month' ? OF_MONTH : OF_OBJECT].join('\n\n');
}

interface MarginCell {
  label: string;
  value: string;
  /**
   * A meaning and not a colour, for income, cost and all else.
   */
  tone: 'plus' | 'minus' | 'neutral';
}

/** The grid under the period's margin. */
export function marginCells(money: PeriodMoney): MarginCell[] {
  // Added up before formatting, so one cell shows both costs: 100 and 50 give −1,50 ₽. The minus
  // is written by the template below, since the sum itself is positive.
  const spent = kopecks(money.material + money.consumables);
  // Zero is neutral, and so is an amount below zero, which a discount can bring to revenue.
  const income = (label: string, amount: Money): MarginCell => ({
    label,
    value: formatRub(amount),
    tone: amount > 0 ? 'plus' : 'neutral',
  });
  return [
    income('выручка', money.revenue),
    {
      label: money.consumables > 0 ? 'материал и расходка' : 'материал списан',
      value: spent > 0 ? `−${formatRub(spent)}` : formatRub(0),
      tone: spent > 0 ? 'minus' : 'neutral',
    },
    income('поступило', money.cashIn),
    {label: 'потрачено', value: formatRub(money.cashOut), tone: 'neutral'},
  ];
}

export function objectMarginNote({revenue, material, labor}: ObjectMargin): string {
  // Left out at zero, while revenue and material are shown even then.
  const crews = labor > 0 ? ` · бригадам ${formatRub(labor)}` : '';
  return `выручка ${formatRub(revenue)} · материал ${formatRub(material)}${crews}`;
}

export function materialOnNoObject(
  {material}: PeriodMoney,
  objects: readonly ObjectMargin[],
): Money {
  // Whatever the rows don't hold ends up here, so the cost of an object missing from `objects` is
  // counted as that of no object. With 500 in the period and 300 in the rows it is 200.
  return kopecks(material - sumKopecks(objects.map(object => object.material)));
}

/** What the period's margin holds beside the objects' own. */
export function marginNotes(money: PeriodMoney, objects: readonly ObjectMargin[]): string[] {
  const {labor, consumables} = money;
  // Stays empty when the rows account for all the material and there is neither labor nor
  // consumables.
  const notes: string[] = [];
  const onNoObject = materialOnNoObject(money, objects);
  if (onNoObject > 0) {
    notes.push(`Списано со склада без объекта: −${formatRub(onNoObject)} - в итоге периода.`);
  }
  if (labor > 0) {
    notes.push(
      `Бригадам (труд): −${formatRub(labor)} - по принятым записям, в маржу. Выплаты бригадам - только в «потрачено».`,
    );
  }
  if (consumables > 0) {
    notes.push(
      `Расходка суммой (${formatRub(consumables)}) - в итоге периода, по объектам не делится.`,
    );
  }
  return notes;
}
