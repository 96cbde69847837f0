/*
 * Adds a material from stock to the report in three steps: a button, a searchable list and a form
 * for the quantity. The panel state decides the step: no materials means closed, materials without
 * a chosen one means the list. On adding, the database call comes first and returns the finished
 * line, which then goes into the report, and the panel closes. Object, period and markup are read
 * through `now()` at the press rather than kept in the panel.
 */
import {seedDeps} from '#/db/app-db';
import {formatRub, lineAmount, parseQty, qtyWithUnit} from '#/domain';
import type {StockChoice} from '#/reports/lines/additions';
import {addStockMaterial, stockFor} from '#/reports/lines/additions';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {ListItem} from '#/ui/kit/ListItem';
import {Muted} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {totalOrNone} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useEditor, useLineChange, usePanel} from './editor-context';
import {addLine} from './line-changes';
import {PanelHead} from './PanelHead';
import {foundByName} from './search';

interface StockPanel {
  /** Null while the panel is closed. */
  materials: readonly StockChoice[] | null;
  /**
   * Outlives both a closed panel and an added line, because `closed` does not reset it.
   */
  search: string;
  chosen: StockChoice | null;
  /**
   * The text as typed; it is parsed on each render and not stored as a number.
   */
  qty: string;
  /**
   * Whether the material is also written off from stock to the object. If false, only the report
   * gets a line.
   */
  writeoff: boolean;
}

const inStock = ({available, unit}: StockChoice) =>
  `на объекте и складе ${qtyWithUnit(available, unit)}`;

/** Material of earlier purchases that went into this object. */
export function AddStock() {
  const db = useWorkspaceDb();
  const {now} = useEditor();
  const changeLines = useLineChange();
  // What is reset after a line is added. Search and the write-off switch are left out on purpose
  // of the reset, so several materials can be added in a row with the same settings.
  const closed = {materials: null, chosen: null, qty: ''};
  // The last argument names the material whose entry is unfinished. A blank quantity, or no chosen
  // material, counts as nothing typed.
  const [{materials, search, chosen, qty, writeoff}, change] = usePanel<StockPanel>(
    'stock',
    {...closed, search: '', writeoff: true},
    typed => (typed.chosen && typed.qty.trim() ? typed.chosen.name : null),
  );
  if (!materials) {
    // The stock is read once, on opening. The list and its remainders stay as they were then until
    // the panel is opened again.
    const open = () => change({materials: stockFor(db, now().objectId)});
    return <Button title="Материал со склада" icon="plus" kind="secondary" onPress={open} />;
  }
  if (!chosen) {
    const found = foundByName(materials, search);
    return (
      <Card>
        <PanelHead title="Материал со склада" onPress={() => change({materials: null})} />
        <Muted>Куплен раньше, остался и пошёл на этот объект.</Muted>
        <Field label="Поиск" value={search} onChangeText={typed => change({search: typed})} />
        {found.map(material => (
          <ListItem
            key={material.id}
            title={material.name}
            subtitle={inStock(material)}
            right={formatRub(material.avg_price)}
            onPress={() => change({chosen: material})}
          />
        ))}
        {found.length === 0 && <Muted>Своего остатка на складе нет.</Muted>}
      </Card>
    );
  }
  // Text that cannot be parsed counts as 0, and 0 keeps the button disabled.
  const amount = parseQty(qty) ?? 0;
  // A quantity may parse and still give no valid total, for example when it is far too large.
  // `totalOrNone` turns that case into null, so the button is disabled before anything is written.
  const isBillable = totalOrNone(() => lineAmount(amount, chosen.avg_price)) !== null;
  const add = () => {
    const {objectId, period, markup} = now();
    // Without a period there is nothing to book the material to, so the press does nothing.
    if (!period) return;
    const material = {materialId: chosen.id, qty: amount, writeoff, markupPct: markup.material};
    attempt(() => {
      // The database goes first: if it throws, the report gets no line and the panel keeps the
      // typed quantity. The reverse order could leave a line in the report with no entry behind
      // it.
      const line = addStockMaterial(db, {objectId, period, ...material}, seedDeps);
      changeLines(lines => addLine(lines, line));
      change(closed);
    });
  };
  return (
    <Card>
      <PanelHead back title={chosen.name} onPress={() => change({chosen: null})} />
      <Muted>{`${inStock(chosen)} · средняя ${formatRub(chosen.avg_price)}`}</Muted>
      <Field
        label={`Количество, ${chosen.unit}`}
        value={qty}
        onChangeText={typed => change({qty: typed})}
        parse={parseQty}
      />
      <Toggle
        label="Списать со склада на объект"
        hint={
          writeoff
            ? 'Остаток уменьшится, себестоимость объекта вырастет'
            : 'Только строка в отчёте - склад и факт не меняются'
        }
        value={writeoff}
        onChange={on => change({writeoff: on})}
      />
      <Button title="Добавить в отчёт" disabled={!(amount > 0 && isBillable)} onPress={add} />
    </Card>
  );
}
