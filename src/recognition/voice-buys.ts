import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import type {CalledAlso, Quantity} from '#/domain';
import {
  bookDay,
  countedOn,
  countsAs,
  dayFrom,
  formatDate,
  isForWarehouse,
  isIsoDate,
  localNoon,
  normalizeName,
  parseQty,
  qtyWithUnit,
  roundQty,
} from '#/domain';
import type {BuyRow, BuySide} from '#/ledger/buying/buy-list';
import {addBuyItem, getBuyItem, updateBuyItem} from '#/ledger/buying/buy-list';
import type {VoiceOutputBuy} from '#/ledger/jobs/voice-output-result';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {cardMeant, matchMaterial} from './matching';

/** A dictated line for the buy list, while the user checks it. */
export interface VoiceBuyDraft {
  /** Its place among the recognised lines. */
  key: number;
  include: boolean;
  /** The list has as much of it already. */
  isListed?: boolean;
  /** The item of the list that it puts right: «не три, а пять». */
  corrects?: Pick<BuyRow, 'id' | 'qty' | 'unit'>;
  /** Wanted for no object. */
  isForWarehouse?: boolean;
  name: string;
  material_id: string | null;
  /** As typed; empty for none. */
  qty: string;
  unit: string | null;
  who: BuySide;
  due_date: string | null;
  note: string | null;
}

const WEEKDAYS = [
  'воскресенье',
  'понедельник',
  'вторник',
  'среда',
  'четверг',
  'пятница',
  'суббота',
] as const;

/** Lets the server understand «вчера» and «в пятницу». */
export function voiceToday(now: Date): {today: string; weekday: string} {
  const today = bookDay(now);
  return {today, weekday: WEEKDAYS[localNoon(today).getDay()]!};
}

/**
 * «4 мешка» of what is kept in kilos is a remark while nobody knows what a sack holds: whatever is bought of it will
 * do. What is `listed` for the object is said again each evening until it is bought.
 */
export function voiceBuyDrafts(
  lines: readonly VoiceOutputBuy[],
  materials: readonly (CalledAlso & {id: string; unit: string})[],
  today: string,
  packOf: (materialId: string) => Quantity | null,
  listed: readonly BuyRow[] = [],
  objectId: string | null = null,
): VoiceBuyDraft[] {
  return lines.map((line, key) => {
    const name = line.name.trim();
    const due = line.due_date;
    const meant = cardMeant(line.material_match, name, materials);
    const isSame = (item: BuyRow) =>
      meant ? item.material_id === meant.id : normalizeName(item.name) === normalizeName(name);
    const place = isForWarehouse(line.site) ? null : objectId;
    const his = listed.filter(item => item.who === line.who && item.object_id === place);
    const same = his.filter(isSame);
    const alike = meant ? his.filter(item => !item.material_id) : his;
    // «Автоматы» may stand there as «Автомат 16 А».
    const here = same.length > 0 ? same : [matchMaterial(name, alike).material ?? []].flat();
    // Models write 0 for what nobody has said.
    const counted = (card: typeof meant | undefined, told: Quantity | null = null) =>
      card && told && line.unit
        ? countedOn(card, {qty: told, unit: line.unit}, () => packOf(card.id))
        : {qty: told || null, unit: line.unit};
    const was = counted(meant, line.was_qty).qty;
    const wasSo = (item: BuyRow) => was !== null && item.qty === roundQty(was);
    const old = line.is_correction ? (here.find(wasSo) ?? here[0]) : undefined;
    const card = meant ?? materials.find(({id}) => id === old?.material_id);
    const told = line.qty || null;
    const {qty: wanted, unit} = counted(card, told);
    const isCounted = !card || countsAs(unit, card.unit);
    const stated = wanted ? roundQty(wanted) : old?.qty;
    const qty = stated ? qtyToInput(stated) : '';
    const isInPacks = card && isCounted && told && wanted! > told;
    const said = isInPacks
      ? `${line.unit} по ${qtyWithUnit(roundQty(wanted! / told), card.unit)}`
      : !isCounted && (wanted ? qtyWithUnit(wanted, line.unit) : line.unit);
    const isListed =
      !old && here.some(item => isSame(item) && (qty === '' || (item.qty ?? Infinity) >= wanted!));
    return {
      key,
      include: name !== '' && !isListed,
      ...(isListed && {isListed}),
      ...(isForWarehouse(line.site) && {isForWarehouse: true}),
      ...(old && {corrects: {id: old.id, qty: old.qty, unit: old.unit}}),
      name: old?.name ?? name,
      material_id: card?.id ?? null,
      qty: isCounted ? qty : '',
      unit: card?.unit ?? line.unit ?? old?.unit ?? null,
      who: line.who,
      due_date: due && isIsoDate(due) && due >= today ? due : (old?.due_date ?? null),
      note: [said, line.note?.trim()].filter(Boolean).join(', ') || (old?.note ?? null),
    };
  });
}

/** The choices for the day an item is due; "none" stands for no day. */
export function dueOptions(
  today: string,
  current?: string | null,
): {value: string; label: string}[] {
  const tomorrow = dayFrom(today, 1);
  const options = [
    {value: 'none', label: 'Без срока'},
    {value: today, label: 'Сегодня'},
    {value: tomorrow, label: 'Завтра'},
  ];
  if (current && current !== today && current !== tomorrow) {
    options.push({value: current, label: formatDate(current)});
  }
  return options;
}

/** Part of the caller's transaction: a line that is refused leaves none of them on the list. */
export function saveVoiceBuys(
  tx: Database,
  objectId: string | null,
  drafts: readonly VoiceBuyDraft[],
  deps: ServiceDeps,
): number {
  const included = drafts.filter(draft => draft.include);
  for (const {qty: typed, corrects, ...item} of included) {
    const qty = typed.trim() ? parseQty(typed) : undefined;
    if (qty === null || (qty !== undefined && qty <= 0)) {
      throw new DomainError(`Проверьте количество: «${item.name}»`);
    }
    const old = corrects && getBuyItem(tx, corrects.id);
    const wanted = {...item, qty, object_id: item.isForWarehouse ? null : objectId};
    if (old) updateBuyItem(tx, old.id, wanted, deps);
    else addBuyItem(tx, wanted, deps);
  }
  return included.length;
}
