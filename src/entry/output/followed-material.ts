import type {Database} from '#/db/database';
import {countsAs, groupBy, mapById, roundQty} from '#/domain';
import {normedWork, partFor} from '#/ledger/output/corrected-material';
import {normMaterials} from '#/ledger/output/norm-material';
import {listMaterials} from '#/ledger/stock/materials';
import {qtyToInput, readQty} from '#/ui/numbers/typed-numbers';
import type {OpenedOutput} from './open-output';
import type {OutputEntry, OutputState} from './output-state';
import {changeWorks} from './output-state';
import type {PickedWorks, Volumes} from './output-works';
import {volumesOf} from './output-works';

/** The works of the form change, and with them the material that nobody has typed for them. */
export function withVolumes(
  db: Database,
  opened: Pick<OpenedOutput, 'mode' | 'start'>,
  state: OutputState,
  edit: (old: PickedWorks) => PickedWorks,
): OutputState {
  const normed = changeWorks(state, edit, qty => normMaterials(db, volumesOf(qty)));
  const {qty} = normed.entry;
  if (qty === state.entry.qty) return normed;
  const changed = {...normed, entry: withParts(db, normed.entry)};
  if (opened.mode !== 'copy') return changed;
  const repeated = repeatedMaterial(db, opened);
  const [was, is] = [repeated(state.entry.qty), repeated(qty)];
  const wo = {...changed.entry.wo};
  const woFor = {...changed.entry.woFor};
  for (const [id, {text}] of was) {
    if (wo[id] !== text) continue;
    const now = is.get(id)!;
    wo[id] = now.text;
    if (now.isFollowed) delete woFor[id];
    else woFor[id] = opened.start.entry.qty;
  }
  return {...changed, entry: {...changed.entry, wo, woFor}};
}

/** Each part goes with its work from the volumes for which it was entered. */
function withParts(db: Database, entry: OutputEntry): OutputEntry {
  const wo = {...entry.wo};
  const woFor = {...entry.woFor};
  const now = normedWork(db, volumesOf(entry.qty));
  // Most were entered for the same volumes.
  for (const [volumes, typed] of groupBy(Object.entries(woFor), ([, volumes]) => volumes)) {
    const before = normedWork(db, volumesOf(volumes));
    for (const [id] of typed) {
      const qty = partFor(db, id, readQty(wo[id] ?? '').value, before, now);
      if (qty === null) continue;
      wo[id] = qtyToInput(qty);
      delete woFor[id];
    }
  }
  return {...entry, wo, woFor};
}

/**
 * What the repeated record had used, as it would have for other volumes. That is known where all of its works have
 * changed alike, as a single one always has.
 */
function repeatedMaterial(db: Database, {start}: Pick<OpenedOutput, 'start'>) {
  const {qty: before, wo, woSwap} = start.entry;
  const cards = mapById(listMaterials(db));
  return (volumes: Volumes) => {
    const share = sharedChange(before, volumes);
    const used = Object.entries(wo).flatMap(([id, text]) => {
      const card = cards.get(woSwap[id] ?? id);
      const {value: qty} = readQty(text);
      if (!card || card.is_reusable || qty === null) return [];
      const followed = roundQty(qty * (share ?? 0));
      // Nobody builds in half a hatch.
      const isSplit = countsAs('шт', card.unit) && !Number.isInteger(followed);
      const isFollowed = followed > 0 && !isSplit;
      return [[id, {text: isFollowed ? qtyToInput(followed) : text, isFollowed}] as const];
    });
    return new Map(used);
  };
}

/** How many times as much of each work it is now. */
function sharedChange(before: Volumes, now: Volumes): number | null {
  const volumes = new Map(volumesOf(now).map(line => [line.object_work_id, line.qty]));
  const changes = volumesOf(before).map(({object_work_id: id, qty}) => {
    return [qty, volumes.get(id) ?? 0] as const;
  });
  const [[first, firstNow] = [1, 0]] = changes;
  const share = firstNow / first;
  return share > 0 && changes.every(([qty, is]) => roundQty(qty * share) === is) ? share : null;
}
