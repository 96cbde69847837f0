/*
 * Turns a proposal into the words of its card: a title, rows, notes and the label of the apply
 * button. cardTexts is the way in: bodyOf picks the builder for the proposal's kind, then
 * cardTexts shortens the rows and adds the notes that don't depend on that builder. The functions
 * are pure and leave the proposal as it was, so a card can be built again on every render.
 */
import {isHandoff} from '#/assistant/handoffs/handoffs';
import type {AssistantProposal, MatchedLine} from '#/assistant/proposals/proposal';
import {
  formatQty,
  formatRub,
  parseQty,
  pricePerUnit,
  qtyWithUnit,
  unitsAgree,
  timesPrice,
} from '#/domain';
import type {VoiceBuyDraft} from '#/recognition/voice-buys';
import {onObject} from './chat-texts';

/**
 * Limits what is drawn, not what is applied: rows past it are counted in a note and stay in the
 * proposal.
 */
const MOST_ROWS = 25;

export interface CardRow {
  text: string;
  /** The muted line under it, and the end of that line in strong type. */
  sub?: string;
  /**
   * Follows sub directly with no space added, so sub has to end in its own space, as in "1 ₽ → ".
   */
  strong?: string;
}

interface CardBody {
  title: string;
  rows: CardRow[];
  notes: string[];
}

/** All that the card of a proposal says; `isRefused` after a failed attempt to apply it. */
export function cardTexts(
  proposal: AssistantProposal,
  isRefused = false,
): CardBody & {action: string} {
  const {kind, reason} = proposal;
  const {title, rows, notes} = bodyOf(proposal);
  // Counted from the built rows, so unticked prices are already out of it: 31 changes with 30
  // ticked give 30 - 25 = 5.
  const more = rows.length - MOST_ROWS;
  // The count of hidden rows comes first among the notes, so that it stands right under the list
  // it belongs to. An empty reason adds no note, and an audit fix doesn't show its reason at all.
  return {
    title,
    rows: rows.slice(0, MOST_ROWS),
    notes: [
      ...(more > 0 ? [`и ещё ${formatQty(more)}`] : []),
      ...notes,
      ...(reason && kind !== 'audit_fix' ? [`Почему: ${reason}`] : []),
    ],
    action: actionOf(proposal, isRefused),
  };
}

/**
 * Prices are settled before the handoff check because their label depends on the refusal: after
 * one, the next press counts the prices anew.
 */
function actionOf(proposal: AssistantProposal, isRefused: boolean): string {
  if (proposal.kind === 'set_prices') return isRefused ? 'Посчитать заново' : 'Проверить';
  return isHandoff(proposal) ? 'Проверить' : 'Применить';
}

/**
 * There is no default branch, so under strict checking a new kind of proposal fails to compile
 * until it gets a body here.
 */
function bodyOf(proposal: AssistantProposal): CardBody {
  switch (proposal.kind) {
    case 'merge_materials':
      return {
        title: 'Объединить материалы',
        rows: [mergeRow(proposal)],
        notes: [
          'Остатки по местам сложатся, средняя пересчитается, приходы и списания перейдут.',
          FOR_GOOD,
        ],
      };
    case 'merge_works':
      return {
        title: 'Объединить работы',
        rows: [mergeRow(proposal)],
        notes: ['Выработки и нормы перейдут на одну работу.', FOR_GOOD],
      };
    case 'set_prices':
      return pricesBody(proposal);
    case 'audit_fix':
      return {title: proposal.title, rows: [{text: proposal.detail}], notes: []};
    case 'price_pull':
      return {
        title: `Подтянуть работы в «${proposal.objectName}»`,
        rows: proposal.works.map(work => ({text: work.name, sub: pricePerUnit(work)})),
        notes: ['Цены - из прайса по умолчанию. На экране прайса объекта снимите лишние галки.'],
      };
    // A receipt and a write-off share materialRow but differ on an unmatched line: a receipt calls
    // it a new material, while a write-off asks the user to choose one.
    case 'receipt':
      return {
        title: `Приход ${onObject(proposal, 'на склад')}`,
        rows: proposal.lines.map(line => materialRow(line, 'новый материал')),
        notes: [
          'Откроется форма прихода: проверьте материалы, количество и цены, потом «Провести приход».',
        ],
      };
    case 'writeoff':
      return {
        title: `Списание ${onObject(proposal, '- корректировка склада')}`,
        rows: proposal.lines.map(line => materialRow(line, 'нет на складе - выберите материал')),
        notes: ['Откроется списание: проверьте материалы и количество, потом «Списать».'],
      };
    case 'buy_add':
      return {
        title: `Купить / привезти${proposal.objectName === null ? '' : ` · «${proposal.objectName}»`}`,
        rows: proposal.drafts.map(buyRow),
        notes: ['Откроется проверка: снимите лишнее, потом «Добавить в список».'],
      };
  }
}

/**
 * Declared after the functions that read it, which works because they run once the module has
 * loaded.
 */
const FOR_GOOD = 'Отменить нельзя: проверьте, что это одно и то же.';

/**
 * The price line appears only if both sides have a default_price and the two differ. Keeping
 * 3150_00 and dropping 2500_00 says that 2 500 ₽ goes and 3 150 ₽ stays.
 */
function mergeRow({keep, drop}: AssistantProposal<'merge_materials' | 'merge_works'>): CardRow {
  const text = `«${drop.name}» → в «${keep.name}» (${keep.unit})`;
  const [stays, goes] = [keep.default_price, drop.default_price];
  return stays === undefined || goes === undefined || stays === goes
    ? {text}
    : {text, sub: `Цена ${formatRub(goes)} пропадёт, останется `, strong: formatRub(stays)};
}

/**
 * Unticked changes get no row, but they remain in the proposal. A null objectName means the
 * default price list, which changes both the title and the closing note.
 */
function pricesBody({objectName, changes, skipped}: AssistantProposal<'set_prices'>): CardBody {
  const isDefault = objectName === null;
  return {
    title: isDefault ? 'Цены в прайсе по умолчанию' : `Цены на объекте «${objectName}»`,
    rows: changes
      .filter(({on}) => on)
      .map(({name, unit, from, to}) => ({
        text: name,
        sub: `${formatRub(from)} → `,
        strong: pricePerUnit({price: to, unit}),
      })),
    notes: [
      ...(skipped.length > 0
        ? [`Не нашёл в прайсе работ: ${formatQty(skipped.length)} - их не трогаю.`]
        : []),
      isDefault
        ? 'Цены объектов сами не меняются - после сохранения предложу обновить, где была такая же цена.'
        : 'Прайс по умолчанию и другие объекты не меняются.',
    ],
  };
}

/**
 * The price is compared with null rather than tested for truth, so a price of 0 still prints.
 */
function materialRow(line: MatchedLine, unmatched: string): CardRow {
  const {name, qty, unit, price} = line;
  return {
    text: `${name}: ${qtyWithUnit(qty, unit)}${price === null ? '' : timesPrice(price)}`,
    sub: line.materialId ? matchText(line) : unmatched,
  };
}

/**
 * A confidence of 1 names the material as found, and anything lower words it as a likeness. The
 * request to recount needs a known stock unit that doesn't agree with the spoken one, such as
 * metres against coils.
 */
function matchText({unit, materialName, materialUnit, confidence}: MatchedLine): string {
  const match = `${confidence < 1 ? 'похоже на' : 'склад:'} «${materialName}»`;
  return materialUnit && !unitsAgree(unit, materialUnit)
    ? `${match} (на складе в «${materialUnit}» - пересчитайте)`
    : match;
}

/**
 * The draft's qty is text, so it is parsed first. If that yields nothing or zero, the name stands
 * alone.
 */
function buyRow({name, qty, unit, who, material_id}: VoiceBuyDraft): CardRow {
  const amount = parseQty(qty);
  const side = who === 'customer' ? 'привезёт заказчик' : 'куплю сам';
  return {
    text: amount ? `${name}: ${qtyWithUnit(amount, unit)}` : name,
    sub: material_id ? `${side} · со склада` : side,
  };
}
