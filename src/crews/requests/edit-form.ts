/*
 * Turns the owner's correction of a crew's request from typed texts into the body to send.
 * startEdit fills the fields from the request, followRequest carries them over to a later state of
 * it, and editBody reads them, throwing a FormError for the first thing that can't be sent. The
 * other builders pass texts made from the request itself through editBody, so they meet the same
 * checks. Texts pair with the request's lines by index throughout, so both lists must keep the
 * same order and length.
 */
import type {Database} from '#/db/database';
import type {Money} from '#/domain';
import {bookDay, formatDate, kopecksToInput, roundQty} from '#/domain';
import {lineAmountToStore} from '#/ledger/limits';
import type {DraftWriteoff} from '#/ledger/output/norm-material';
import type {OwnerEdit} from '#/server/client/team/request-calls';
import type {OwnerRequest, RequestMaterial} from '#/server/formats/team/requests';
import type {RequestLine} from '#/team/owner/apply/request-terms';
import {isWorkLine, MATERIAL_LINE} from '#/team/owner/apply/request-terms';
import {editedMaterial} from '#/team/owner/inbox/edited-material';
import type {packedLines} from '#/team/owner/inbox/packed-lines';
import {FormError} from '#/ui/errors/form-error';
import {followed, keyedAs} from '#/ui/forms/follow';
import {qtyToInput, readAmount, typedQty} from '#/ui/numbers/typed-numbers';

export interface LineTexts {
  qty: string;
  price: string;
}

/** The owner's correction of a request, as typed. */
export interface EditForm {
  /**
   * Null stands for no date, and editBody refuses it.
   */
  date: string | null;
  note: string;
  lines: readonly LineTexts[];
}

/**
 * Where this is false, the price text is neither compared nor read, so whatever it holds can't
 * block the correction.
 */
export const hasPrices = ({kind, customer}: OwnerRequest) => kind === 'purchase' && !customer;

/** A price or a rate; a negative one is none. */
export function readPrice(text: string): Money | null {
  // Zero stays a valid price; null means that the text gave no usable one.
  const {value} = readAmount(text);
  return value !== null && value >= 0 ? value : null;
}

/**
 * Gives the texts as the fields would show them: 1234.5 becomes '1234,5' and 12345 kopecks
 * '123,45'. isChanged compares with these very texts, so another format here would make an
 * untouched form look changed.
 */
export function startTexts({lines}: OwnerRequest): LineTexts[] {
  return lines.map(line => ({
    qty: qtyToInput(roundQty(line.qty)),
    price: isWorkLine(line) ? '' : kopecksToInput(line.price),
  }));
}

/** The request, and what the fields of its correction hold. */
export interface TypedEdit {
  /**
   * The state that the fields were started from. followRequest needs it to tell what was typed
   * from what merely stood there.
   */
  req: OwnerRequest;
  fields: {date: string; note: string; lines: readonly LineTexts[]};
  /** The next state of the request holds them. */
  isSaved?: boolean;
}

export function startEdit(req: OwnerRequest): TypedEdit {
  const date = formatDate(req.date ?? bookDay(new Date()));
  return {req, fields: {date, note: req.note ?? '', lines: startTexts(req)}};
}

/** The same correction of the request as it is now: another device or a decided proposal has changed it. */
export function followRequest(typed: TypedEdit, req: OwnerRequest): TypedEdit {
  // A saved correction is already in the new state, so the fields start afresh from it. Otherwise
  // three sets are compared: what the fields began with, what they hold now, and what the new
  // request would fill in.
  const {req: before, fields} = typed;
  if (typed.isSaved) return startEdit(req);
  const start = withKeys(before, startEdit(before).fields);
  const current = withKeys(before, fields);
  const read = withKeys(req, startEdit(req).fields);
  const keys = {start: start.lines, current: current.lines};
  // New lines take over the keys of the old ones with the same subject. A text typed for the first
  // line thus stays with its work when another line is put before it.
  const next = {...read, lines: keyedAs(read.lines, keys, ({subject}) => subject)};
  const now = followed(start, current, next);
  // Cutting to the new request's length and dropping the keys restores plain texts that pair with
  // its lines by index.
  const lines = now.lines.slice(0, req.lines.length).map(({qty, price}) => ({qty, price}));
  return {req, fields: {...now, lines}};
}

function withKeys({lines}: OwnerRequest, fields: TypedEdit['fields']) {
  // The subject is compared as a string. That works because subjectOf builds its keys in a fixed
  // order.
  const subjectAt = (index: number) => JSON.stringify(subjectOf(lines[index]!));
  const keyed = fields.lines.map((texts, key) => ({...texts, key, subject: subjectAt(key)}));
  return {...fields, lines: keyed};
}

export function isChanged(req: OwnerRequest, {date, note, lines}: EditForm): boolean {
  // Texts are compared, not values: '12+8' in place of '20' counts as a change. A missing line
  // does too, and the short circuit keeps its price from being read.
  const differs = (start: LineTexts, index: number) =>
    lines[index]?.qty !== start.qty || (hasPrices(req) && lines[index].price !== start.price);
  return date !== req.date || note !== (req.note ?? '') || startTexts(req).some(differs);
}

export function editBody(
  db: Database,
  req: OwnerRequest,
  {date, note, lines}: EditForm,
): OwnerEdit {
  if (date === null) throw new FormError('Укажите дату');
  // Items come before the material, so a bad quantity or price throws before any material is
  // worked out.
  const items = req.lines.map((line, index) => editedItem(req, line, lines[index]!));
  const {materials} = materialNow(db, req, lines);
  return {
    owner_rev: req.owner_rev ?? 0,
    date,
    note: note.trim(),
    items,
    materials: materials.map(sentMaterial),
  };
}

/** The request with as much of these lines as their packs hold. */
export function editInPacks(
  db: Database,
  req: OwnerRequest,
  packed: ReturnType<typeof packedLines>,
): OwnerEdit {
  // One map serves two lists: plain indexes are lines of the request, and those from MATERIAL_LINE
  // on are its materials.
  const lines = startTexts(req).map((texts, key) => {
    const doubt = packed.get(key);
    return doubt ? {...texts, qty: qtyToInput(doubt.inPacks)} : texts;
  });
  const {materials = [], ...edit} = editBody(db, req, {
    date: req.date,
    note: req.note ?? '',
    lines,
  });
  return {
    ...edit,
    materials: materials.map((line, index) => {
      const doubt = packed.get(MATERIAL_LINE + index);
      return doubt ? {...line, qty: doubt.inPacks} : line;
    }),
  };
}

/** The request with this material besides, out of what the owner has handed over. */
export function editWithMaterial(
  db: Database,
  req: OwnerRequest,
  further: readonly DraftWriteoff[],
): OwnerEdit {
  // The card's id becomes the ref, which marks the material as one that the owner has handed over.
  const added = further.map(({material_id: ref, name, unit, qty}) => ({ref, name, unit, qty}));
  return editMaterials(db, req, [...(req.materials ?? []), ...added]);
}

/** The request with this material in place of what it has. */
export function editMaterials(
  db: Database,
  req: OwnerRequest,
  materials: readonly RequestMaterial[],
): OwnerEdit {
  // The empty map leaves every quantity as it is, so only the materials differ from the request. A
  // request without a date is still refused.
  return {...editInPacks(db, req, new Map()), materials: materials.map(sentMaterial)};
}

/**
 * Leaves the ref key out when there is none, instead of sending null.
 */
const sentMaterial = ({ref, ...material}: RequestMaterial) => (ref ? {...material, ref} : material);

/** The material of a work, for the volumes as they are typed. */
export const materialNow = (db: Database, req: OwnerRequest, lines: readonly LineTexts[]) =>
  editedMaterial(
    db,
    req,
    lines.map(line => typedQty(line.qty)),
  );

function editedItem(req: OwnerRequest, line: RequestLine, texts: LineTexts) {
  const name = line.name || 'позиция';
  const qty = typedQty(texts.qty);
  // Texts that are no number land here as well, since typedQty gives nothing above zero for them.
  if (qty <= 0) throw new FormError(`Укажите количество: ${name}`);
  const item = {...subjectOf(line), qty};
  if (!hasPrices(req)) return item;
  const price = readPrice(texts.price);
  if (price === null) throw new FormError(`Укажите цену: ${name}`);
  // Called only for its check: it throws when quantity times price is more than the books take,
  // and the result isn't used.
  lineAmountToStore(qty, price);
  return {...item, price};
}

/**
 * Tells which thing a line is about: its ref if it has one, otherwise its name and unit, with
 * defaults for empty ones. withKeys matches lines by this too, so any field added here also
 * decides whether typed texts find their line again.
 */
function subjectOf(line: RequestLine) {
  const {ref, name, unit} = line;
  if (ref === null) return {name: name || 'Материал', unit: unit || 'шт'};
  return !isWorkLine(line) && line.given ? {ref, given: true as const} : {ref};
}
