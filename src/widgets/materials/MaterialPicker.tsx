import {useMemo} from 'react';
import type {Database} from '#/db/database';
import {keptReading} from '#/db/kept-reading';
import {likeFirst, tellApart} from '#/domain';
import {hiddenBrigadeMaterials} from '#/ledger/crews/links';
import type {UsageCounts} from '#/ledger/output/usage-frequency';
import {byFrequency, likelyMaterials} from '#/ledger/output/usage-frequency';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {NamedItem} from './item-search';
import type {MissingName} from './ItemPicker';
import {ItemPicker} from './ItemPicker';

type MaterialPickerProps = {
  materials: readonly (NamedItem & {unit: string})[];
  value: string | null | undefined;
  onChange: (id: string) => void;
  label?: string;
  /** The object of the record: another owner's material is not offered there. */
  objectId?: string | null;
  /** What is offered all the same. */
  further?: ReadonlyMap<string, unknown>;
  missing?: MissingName;
  /** A name that was said: materials like it come first. */
  said?: string;
  /** What the record has already: it is searched for, and not offered. */
  taken?: ReadonlySet<string>;
};

const TEXTS = {
  placeholder: 'кабель 2,5, гофра 25…',
  all: 'Все материалы',
  empty: 'номенклатура пока пуста',
  notFound: 'Не нашлось - проверьте название или заведите новый материал.',
};

const readings = new WeakMap<Database, {on: string | null; read: () => UsageCounts}>();

/** A receipt has a picker on each line, and one reading of two months' records serves them all. */
function sharedFrequency(db: Database, on: string | null): UsageCounts {
  const last = readings.get(db);
  if (last?.on === on) return last.read();
  const read = keptReading(db, now => likelyMaterials(db, on, now));
  readings.set(db, {on, read});
  return read();
}

export function MaterialPicker({
  materials,
  value,
  onChange,
  label = 'Материал',
  objectId = null,
  further,
  missing,
  said = '',
  taken,
}: MaterialPickerProps) {
  const db = useWorkspaceDb();
  const hidden = useMemo(() => hiddenBrigadeMaterials(db, objectId), [db, objectId]);
  const handedOver = useMemo(() => hiddenBrigadeMaterials(db, null), [db]);
  const offered = useMemo(() => {
    const here = materials.filter(({id}) => !hidden.has(id) || id === value || further?.has(id));
    return tellApart(here, ({id, unit}) => (handedOver.has(id) ? 'от заказчика' : unit));
  }, [materials, hidden, handedOver, further, value]);
  const counts = useMemo(() => sharedFrequency(db, objectId), [db, objectId]);
  const ordered = useMemo(() => {
    const frequent = byFrequency(offered, counts, item => item.id);
    const isTaken = ({id}: NamedItem) => id !== value && taken?.has(id);
    const rest = frequent.filter(item => !isTaken(item));
    return likeFirst(said, [...rest, ...frequent.filter(isTaken)]);
  }, [offered, counts, said, taken, value]);
  return (
    <ItemPicker
      items={ordered}
      value={value}
      onChange={onChange}
      label={label}
      texts={TEXTS}
      missing={missing}
    />
  );
}
