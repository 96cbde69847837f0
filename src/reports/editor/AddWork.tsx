/*
 * Adds forgotten work both to the books and to the report, in three steps: a button, a searchable
 * list from the price list of the object and a form for volume and zone. The panel state decides
 * which step is drawn: no works means closed, works without a chosen one means the list.
 * `addPeriodWork` writes to the database and returns the line, which `addWork` then puts among the
 * lines of the report. Only after both does the panel close.
 */
import {seedDeps} from '#/db/app-db';
import {formatRub, parseQty, pricePerUnit} from '#/domain';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {addPeriodWork} from '#/reports/lines/additions';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {ListItem} from '#/ui/kit/ListItem';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ZoneField} from '#/widgets/forms/ZoneField';
import {useEditor, useLineChange, usePanel} from './editor-context';
import {addWork} from './line-changes';
import {PanelHead} from './PanelHead';
import {foundByName} from './search';

interface WorkPanel {
  /** Null while the panel is closed. */
  works: readonly PriceLine[] | null;
  /**
   * Kept when the panel closes, so the next opening shows the same selection.
   */
  search: string;
  chosen: PriceLine | null;
  /**
   * The volume as typed, parsed on each render.
   */
  qty: string;
  /**
   * Free text from the zone field; it reaches the books as the note of the work.
   */
  zone: string;
}

/** Work that was forgotten in the books goes there as well. */
export function AddWork() {
  const db = useWorkspaceDb();
  const {now} = useEditor();
  const changeLines = useLineChange();
  // Everything but the search goes back to empty once a work is added. The type leaves out
  // `search` alone, so a new field of the panel must be given a reset value here or be left out by
  // name.
  const closed: Omit<WorkPanel, 'search'> = {works: null, chosen: null, qty: '', zone: ''};
  // The last argument gives the name of the work while its entry is unfinished: one must be chosen
  // and the volume must not be blank. A zone alone does not count.
  const [{works, search, chosen, qty, zone}, change] = usePanel<WorkPanel>(
    'work',
    {...closed, search: ''},
    typed => (typed.chosen && typed.qty.trim() ? typed.chosen.name : null),
  );
  if (!works) {
    return (
      <Button
        title="Работа"
        icon="plus"
        kind="secondary"
        onPress={() => change({works: listObjectPrice(db, now().objectId)})}
      />
    );
  }
  if (!chosen) {
    // The filter runs over the works read on opening, so typing does not query the database again.
    const found = foundByName(works, search);
    return (
      <Card>
        <PanelHead title="Работа" onPress={() => change({works: null})} />
        <Muted>
          Забыли внести в выработку - добавится в учёт за этот период, деньги на карточке объекта
          изменятся сразу.
        </Muted>
        <Field label="Поиск" value={search} onChangeText={typed => change({search: typed})} />
        {found.map(work => (
          <ListItem
            key={work.object_work_id}
            title={work.name}
            subtitle={work.unit}
            right={formatRub(work.price)}
            onPress={() => change({chosen: work})}
          />
        ))}
        {found.length === 0 && (
          <Muted>
            В прайсе объекта такой работы нет - добавьте её в выработке («Работа, которой нет в
            прайсе»).
          </Muted>
        )}
      </Card>
    );
  }
  // Unreadable text becomes 0, and the button needs a volume above 0. With 12 typed the volume is
  // 12; with an empty field it is 0 and nothing can be added.
  const volume = parseQty(qty) ?? 0;
  const add = () => {
    // Read at the press, so the markup and zones are those in force now, not those from when the
    // panel was opened.
    const {objectId, period, markup, zones} = now();
    // The books need a period for the work; without one nothing is written.
    if (!period) return;
    const {object_work_id: objectWorkId} = chosen;
    const place = {objectId, period, note: zone, zones};
    const work = {...place, objectWorkId, qty: volume, markupPct: markup.work};
    attempt(() => {
      // The line comes from what was written, so it must be made before the report changes. If
      // this throws, the report stays as it was and the form keeps its texts.
      const line = addPeriodWork(db, work, seedDeps);
      changeLines(lines => addWork(lines, line));
      change(closed);
    });
  };
  return (
    <Card>
      <PanelHead back title={chosen.name} onPress={() => change({chosen: null})} />
      <Muted>{pricePerUnit(chosen)}</Muted>
      <Field
        label={`Объём, ${chosen.unit}`}
        value={qty}
        onChangeText={typed => change({qty: typed})}
        parse={parseQty}
      />
      <ZoneField objectId={now().objectId} value={zone} onChange={typed => change({zone: typed})} />
      <Button title="Добавить в отчёт и учёт" disabled={!(volume > 0)} onPress={add} />
    </Card>
  );
}
