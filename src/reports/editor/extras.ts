import {and, eq, isNull} from 'drizzle-orm';
import {ReportExtrasSchema} from '#/content/pack-formats';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {jsonList} from '#/db/json-list';
import {contentPacks} from '#/db/schema/records';
import {getSetting, setSetting} from '#/db/settings';
import {storedJson} from '#/db/stored-json';
import type {Money} from '#/domain';
import {amountToStore} from '#/ledger/limits';

/** A charge beyond the books, such as delivery, as the user last billed it. */
interface RememberedExtra {
  name: string;
  unit: string;
  price: Money;
}

export interface ExtraChoice {
  name: string;
  unit: string;
  mode: 'fixed' | 'percent_materials';
  price: Money | null;
  /** Of the material in the report. */
  percent: number | null;
  /** Billed before, as opposed to a proposal of the app. */
  mine: boolean;
}

const REMEMBERED = 'report_extras_mine';
const MOST_REMEMBERED = 12;

function isExtra(stored: unknown): stored is RememberedExtra {
  const {name, unit, price} = (stored ?? {}) as Partial<RememberedExtra>;
  return (
    typeof name === 'string' &&
    typeof unit === 'string' &&
    typeof price === 'number' &&
    Number.isInteger(price) &&
    price >= 0
  );
}

/** The last billed first. */
function readMine(db: Database): RememberedExtra[] {
  return jsonList(getSetting(db, REMEMBERED)).filter(isExtra);
}

const lineKey = ({name, unit}: Pick<RememberedExtra, 'name' | 'unit'>) =>
  [name.trim().toLowerCase(), unit.trim()].join('\0');

function proposedExtras(db: Database) {
  const pack = db
    .select({payload: contentPacks.payload_json})
    .from(contentPacks)
    .where(and(eq(contentPacks.kind, 'report_extras'), isNull(contentPacks.deleted_at)))
    .get();
  return ReportExtrasSchema.safeParse(storedJson(pack?.payload)).data?.items ?? [];
}

/** The user's own lines, then the app's proposals that are none of them. */
export function listExtraChoices(db: Database): ExtraChoice[] {
  const mine = readMine(db);
  const known = new Set(mine.map(lineKey));
  return [
    ...mine.map(({name, unit, price}) => ({
      name,
      unit,
      mode: 'fixed' as const,
      price,
      percent: null,
      mine: true,
    })),
    ...proposedExtras(db)
      .filter(item => !known.has(lineKey(item)))
      .map(({name, unit, mode, price = null, percent = null}) => ({
        name,
        unit,
        mode,
        price,
        percent,
        mine: false,
      })),
  ];
}

export function rememberExtra(db: Database, extra: RememberedExtra, deps: ServiceDeps): void {
  const latest = {
    name: extra.name.trim(),
    unit: extra.unit.trim(),
    price: amountToStore(extra.price),
  };
  const others = readMine(db).filter(own => lineKey(own) !== lineKey(latest));
  const kept = [latest, ...others].slice(0, MOST_REMEMBERED);
  setSetting(db, REMEMBERED, JSON.stringify(kept), deps);
}
