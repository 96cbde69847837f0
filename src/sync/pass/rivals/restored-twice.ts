import {isNotNull} from 'drizzle-orm';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {immediately} from '#/db/immediately';
import {trash} from '#/db/schema/records';
import {restoredBeside} from '#/ledger/trash/restored-ids';
import type {TrashKind} from '#/ledger/trash/trash';
import type {Version} from '#/ledger/trash/versions';
import {descendants, live, versionsElsewhere} from '#/ledger/trash/versions';
import {TouchedPlaces} from '#/sync/pass/stock/object-stock';
import {knownOf} from '#/sync/pass/versions';
import {restoreAskedQty, retireVersions} from './retired-versions';
import {entityOf} from './rival-versions';

// Two devices that had the same record in their trash may both have brought it back. Only one of the
// two may count: a corrected one before one that is as it was, else the one that was sent first.

interface Restored {
  kind: TrashKind;
  mine: string;
  theirs: string;
  /** Theirs never was in the trash: an edit had made it before this device heard of any. */
  isVersion: boolean;
}

/** Once a pull has brought what the other devices did. Capture must be on. */
export function joinRestored(db: Database, deps: ServiceDeps): void {
  for (const pair of restoredTwice(db)) immediately(db, tx => keepOne(tx, pair, deps));
}

function restoredTwice(db: Database): Restored[] {
  return db
    .select({
      kind: trash.kind,
      mine: trash.restored_id,
      recordId: trash.record_id,
      trashedAt: trash.created_at,
    })
    .from(trash)
    .where(isNotNull(trash.restored_id))
    .all()
    .flatMap(({recordId, trashedAt, ...line}) => {
      const [kind, mine] = [line.kind as TrashKind, line.mine!];
      const entity = entityOf(kind);
      if (!entity) return [];
      const pair = (isVersion: boolean) => (theirs: string) => ({kind, mine, theirs, isVersion});
      return [
        ...restoredBeside(db, entity, mine).map(pair(false)),
        ...versionsElsewhere(db, {kind, recordId, trashedAt}).map(pair(true)),
      ];
    });
}

/** What corrections have made of it, without what came of the others that were brought back. */
function versionsOf(tx: Database, kind: TrashKind, restored: string): Version[] {
  const others = restoredBeside(tx, entityOf(kind)!, restored);
  return descendants(tx, kind, [restored], id => others.includes(id));
}

function keepOne(tx: Database, {kind, mine, theirs, isVersion}: Restored, deps: ServiceDeps): void {
  const entity = entityOf(kind)!;
  const ours = versionsOf(tx, kind, mine);
  const here = live(ours);
  // What has taken the place of both is one.
  const there = live(versionsOf(tx, kind, theirs)).filter(id => !here.includes(id));
  if (there.length === 0) return;
  if (here.length === 0) {
    if (kind === 'move') restoreAskedQty(tx, ours);
    return;
  }
  const isSent = knownOf(
    tx,
    here.map(id => ({entity, id})),
  ).some(({version}) => version > 0);
  const isCorrected = !here.includes(mine);
  const isMineFirst =
    isCorrected === there.includes(theirs) ? isCorrected : isSent && mine < theirs;
  const isMineKept = isMineFirst && !isVersion;
  // The other device knows of both as well, and takes back its own.
  if (isMineKept && isSent) return;
  // Who takes one back gets the material, as after any deletion: the other device hears of no more than that.
  const lost = {entity, ids: isMineKept ? there : here, at: deps.now()};
  const places = new TouchedPlaces();
  retireVersions(tx, lost, deps, places);
  places.sum(tx, deps);
}
