/*
 * Shows what material costs one object: the sum written off, a card for each line of it, and the
 * value of what lies there and isn't written off yet. One query reads all the figures, so they
 * change together when the database or the object does. The sum comes from the object's finance
 * and isn't added up from the lines, so the two can differ; `OwnersShareRows` then names the
 * amounts that make the difference.
 */
import {formatQty, formatRub, qtyWithUnit} from '#/domain';
import type {UsedMaterial} from '#/ledger/money/used-material';
import {getObjectFinance} from '#/ledger/objects/object-finance';
import {unpricedAmong} from '#/ledger/stock/lying-stock';
import {objectStock, objectStockValue} from '#/ledger/stock/warehouse';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {unpricedNote} from './object-card';
import type {OwnersShare} from './object-material';
import {objectMaterialCost, ownersShare} from './object-material';

/** Explains what material takes out of the object's margin. */
export function ObjectMaterialScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  // The stock is read once and serves both its value and the count of materials without a price,
  // so both speak of the same rows. `ownersShare` likewise gets the very lines and total that are
  // shown.
  const [{lines, total, share, lying, unpriced}] = useDbQuery(() => {
    const lines = objectMaterialCost(db, id);
    const total = getObjectFinance(db, id).material;
    const stock = objectStock(db, id);
    return {
      ...{lines, total},
      share: ownersShare(db, id, lines, total),
      lying: objectStockValue(db, id, stock),
      unpriced: unpricedNote(unpricedAmong(db, stock).length),
    };
  }, [db, id]);
  const refresh = useScreenRefresh();
  // The key of a line joins the material with `reusable`, so one material can have a reusable and
  // a used-up line side by side. The card of lying material needs a value above zero, and the note
  // on prices stands inside it, so that note goes when the value is zero.
  return (
    <Screen onRefresh={refresh}>
      <Card>
        <Row strong label="Списано на объект" value={formatRub(total)} />
        <Muted>
          Закупочная (средняя) цена на момент списания: к выработке по нормам, вручную, из отчёта.
          Эта сумма вычитается из маржи.
        </Muted>
        {share && <OwnersShareRows share={share} />}
      </Card>
      {lines.length === 0 && <Muted>На объект пока ничего не списано.</Muted>}
      {lines.map(line => (
        <Card key={`${line.material_id} ${line.reusable}`}>
          <Row label={line.name} value={formatRub(line.cost)} />
          <Muted>{amountNote(line)}</Muted>
        </Card>
      ))}
      {lying > 0 && (
        <Card>
          <Row secondary label="Лежит на объекте, не списано" value={formatRub(lying)} />
          {unpriced && <Muted>{unpriced}</Muted>}
          <Muted>
            Перемещённое и купленное на объект, ещё не смонтированное. В маржу не входит - попадёт,
            когда спишете (выработкой или вручную){share && ', если купили за свой счёт'}.
          </Muted>
        </Card>
      )}
    </Screen>
  );
}

/** Why the sum isn't that of the lines below. */
function OwnersShareRows({share: {covered, repaid}}: {share: OwnersShare}) {
  // The two amounts work in opposite ways: `covered` stays out of the margin, `repaid` is taken
  // from it because the revenue holds it as well. A zero amount has no row.
  return (
    <>
      {covered > 0 && (
        <>
          <Row secondary label="Списано за счёт заказчика" value={formatRub(covered)} />
          <Muted>Из вашей маржи не вычитается.</Muted>
        </>
      )}
      {repaid > 0 && (
        <>
          <Row secondary label="Закупки, которые вернул заказчик" value={formatRub(repaid)} />
          <Muted>Вычитаются из маржи: в выручке они тоже есть.</Muted>
        </>
      )}
    </>
  );
}

/**
 * A null `qty` marks a reusable material: its cost is a share of the price, so neither an amount
 * nor a count of entries is told.
 */
function amountNote({qty, unit, customer_qty, entries}: UsedMaterial): string {
  if (qty === null) return 'многоразовое - доля цены за использование на объекте';
  // The customer's part lies within `qty` and isn't added to it: with `qty` 10, `customer_qty` 4
  // and 2 entries the note tells 10 in all, 4 of them the customer's at zero rubles, and 2
  // write-offs.
  const customers =
    customer_qty > 0 ? `, из них заказчика ${formatQty(customer_qty)} (${formatRub(0)})` : '';
  return `${qtyWithUnit(qty, unit)}${customers} · списаний ${entries}`;
}
