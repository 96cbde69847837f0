import {formatDate, formatRub, lineAmount, qtyWithUnit, sumKopecks} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import {MATERIAL_GONE} from '#/ledger/labels';
import type {Material} from '#/ledger/stock/materials';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Body, Muted, Title} from '#/ui/kit/Text';

type PurchaseSummaryProps = {
  saved: PurchaseForEdit;
  materials: readonly Material[];
  isLocked: boolean;
};

/** The purchase as it is stored, whatever the form below says by now. */
export function PurchaseSummary({saved, materials, isLocked}: PurchaseSummaryProps) {
  const {supplier, doc_date, is_customer_supplied: fromCustomer} = saved.purchase;
  const kind = fromCustomer ? 'Материал заказчика' : 'Закупка';
  const lines = saved.items.map(({id, material_id, qty, price}) => {
    const material = materials.find(other => other.id === material_id);
    const amount = qtyWithUnit(qty, material?.unit);
    const label = `${material?.name ?? MATERIAL_GONE}: ${amount}`;
    return {id, label, price, worth: lineAmount(qty, price)};
  });
  return (
    <Card>
      <Title>{supplier ? `${kind} · ${supplier}` : kind}</Title>
      <Muted>{formatDate(doc_date)}</Muted>
      {lines.map(({id, label, price, worth}) =>
        fromCustomer ? (
          <Body key={id}>{label}</Body>
        ) : (
          <Row key={id} label={`${label} × ${formatRub(price)}`} value={formatRub(worth)} />
        ),
      )}
      {!fromCustomer && (
        <Row label="Итого" value={formatRub(sumKopecks(lines.map(({worth}) => worth)))} strong />
      )}
      {!isLocked && <Muted>Ниже - править позиции, место, фото или разделить чек.</Muted>}
    </Card>
  );
}
