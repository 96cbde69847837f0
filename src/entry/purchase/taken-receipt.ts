import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {groupBy, qtyWithUnit, roundQty} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {
  getPurchaseForEdit,
  PURCHASE_GONE,
  updatePurchase,
  updatePurchases,
} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput, PurchaseLine} from '#/ledger/buying/purchases';
import {getJob, jobFiles, jobResult, noteBooked} from '#/ledger/jobs/jobs';
import {materialForRevert} from '#/ledger/stock/materials';
import type {PlaceId} from '#/ledger/stock/places';
import {withNewCards} from './new-cards';
import {withToldCards} from './told-cards';
import {materialOf} from './told-purchases';

/** The job brought what stands in the books as this purchase, which keeps its photos if it has none. */
export function takeForBooked(
  tx: Database,
  jobId: string,
  purchaseId: string,
  deps: ServiceDeps,
): string {
  noteBooked(tx, jobId, purchaseId, deps);
  const job = getJob(tx, jobId);
  const photo_uris = job?.kind === 'receipt' ? jobFiles(job) : [];
  const booked = getPurchaseForEdit(tx, purchaseId);
  if (!booked || booked.photos.length > 0 || photo_uris.length === 0) return purchaseId;
  const {doc_date} = booked.purchase;
  const input = {doc_date, items: booked.items, photo_uris, no_document: false};
  return updatePurchase(tx, purchaseId, input, deps);
}

/**
 * The told purchases become what their paper says. Each place keeps what was told for it; what was told for
 * none, or forgotten, goes where the paper was entered for. Gives the first of what stands then.
 */
export function takePaper(
  tx: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
  jobId: string | undefined,
  deps: ServiceDeps,
): string {
  const told = toldIds.flatMap(id => getPurchaseForEdit(tx, id) ?? []);
  const [first] = told;
  if (!first || told.length < toldIds.length) throw new DomainError(PURCHASE_GONE);
  const job = jobId ? getJob(tx, jobId) : null;
  const read = job?.kind === 'receipt' && jobResult(job) !== null;
  const said = {
    doc_date: paper.doc_date,
    supplier: paper.supplier || first.purchase.supplier,
    photo_uris: paper.photo_uris ?? (job ? jobFiles(job) : []),
    no_document: false,
    ...(paper.is_customer_supplied && {is_customer_supplied: true}),
    ...(read && {source: 'receipt_llm' as const, llm_raw: job.result_json}),
  };
  const lines = withToldCards(
    tx,
    paper.items,
    told.flatMap(({items}) => items),
  );
  const parts = sharedOut(withNewCards(tx, lines, deps), told, paper.object_id ?? null);
  const inputs = [...parts].map(([object_id, items]) => {
    const there = told.find(({purchase}) => purchase.object_id === object_id) ?? first;
    return {...said, object_id, items, replaces: there.purchase.id};
  });
  const replaced = new Set(inputs.map(({replaces}) => replaces));
  const others = toldIds.filter(id => !replaced.has(id));
  const [now] = updatePurchases(tx, inputs, others, deps);
  if (jobId) noteBooked(tx, jobId, now!, deps);
  return now!;
}

/** The lines of the paper by where they go. */
function sharedOut(
  lines: readonly PurchaseLine[],
  told: readonly PurchaseForEdit[],
  entered: PlaceId,
): Map<PlaceId, PurchaseLine[]> {
  const printed = materialOf(lines);
  const toldFor = groupBy(told, ({purchase}) => purchase.object_id ?? entered);
  const places = [...toldFor].map(([place, ones]) => {
    return {place, due: new Map(materialOf(ones.flatMap(({items}) => items)))};
  });
  // Told as sundries, its lines are those that nobody has named.
  const unnamed = places.find(({due}) => ![...due.keys()].some(id => printed.has(id)));
  const forgotten = unnamed ? unnamed.place : (entered ?? places[0]!.place);
  const parts = new Map<PlaceId, PurchaseLine[]>();
  const give = (place: PlaceId, line: PurchaseLine) =>
    parts.set(place, [...(parts.get(place) ?? []), line]);
  for (const line of lines) {
    const id = line.material_id!;
    const named = places.filter(({due}) => due.has(id));
    const last = named.pop();
    let {qty} = line;
    for (const {place, due} of named) {
      const part = Math.min(qty, due.get(id)!);
      if (part <= 0) continue;
      give(place, {...line, qty: part});
      due.set(id, roundQty(due.get(id)! - part));
      qty = roundQty(qty - part);
    }
    if (qty > 0) give(last ? last.place : forgotten, {...line, qty});
  }
  return parts;
}

/** What goes from told purchases, changes and comes by their paper. */
export function changesByPaper(
  db: Database,
  toldIds: readonly string[],
  paper: PurchaseInput,
): string[] {
  const items = toldIds.flatMap(id => getPurchaseForEdit(db, id)?.items ?? []);
  const lines = withToldCards(db, paper.items, items);
  const [told, printed] = [materialOf(items), materialOf(lines)];
  const known = [...new Set([...told.keys(), ...printed.keys()])].map(id => {
    const {name, unit} = materialForRevert(db, id);
    return {name, unit, was: told.get(id) ?? 0, is: printed.get(id) ?? 0};
  });
  const unknown = lines.flatMap(({new_material: card, qty}) => {
    return card ? [{name: card.name, unit: card.unit, was: 0, is: qty}] : [];
  });
  const renamed = lines.flatMap(({material_id: id, new_material}, i) => {
    const card = new_material ? null : paper.items[i]!.new_material;
    return card ? [`${materialForRevert(db, id!).name} - «${card.name}»`] : [];
  });
  const changed = [...known, ...unknown].filter(({was, is}) => was !== is);
  const kindOf = ({was, is}: (typeof changed)[number]) => {
    if (is === 0) return 'Нет в чеке и уйдёт из закупки';
    return was === 0 ? 'Добавится' : 'Изменится';
  };
  const changes = [...groupBy(changed, kindOf)].map(([kind, ones]) => {
    const texts = ones.map(({name, unit, was, is}) => {
      const amounts = [was, is].filter(qty => qty > 0).map(qty => qtyWithUnit(qty, unit));
      return `${name}, ${amounts.join(' → ')}`;
    });
    return `${kind}: ${texts.join('; ')}.`;
  });
  return renamed.length > 0
    ? [`В чеке названо иначе: ${renamed.join('; ')}.`, ...changes]
    : changes;
}
