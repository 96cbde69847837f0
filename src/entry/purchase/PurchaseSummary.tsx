/*
 * Shows a stored purchase as a card: what it is and from whom, its date, its lines and, if it was
 * paid for, the total. It reads from `saved` and the material cards and changes nothing. For
 * materials the customer supplied, prices and the total are left out.
 */
import {
  formatDate,
  formatRub,
  lineAmount,
  nearestKopeck,
  qtyWithUnit,
  sumKopecks,
  timesPrice,
} from '#/domain';
import {atOnePrice} from '#/entry/receipt/paid-sum';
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
  // Summed from the stored items, not from the rows that `atOnePrice` makes for display, and each
  // item's amount is worked out before adding.
  const total = sumKopecks(saved.items.map(({qty, price}) => lineAmount(qty, price)));
  return (
    <Card>
      <Title>{supplier ? `${kind} · ${supplier}` : kind}</Title>
      <Muted>{formatDate(doc_date)}</Muted>
      {atOnePrice(saved.items).map(({id, material_id, qty, price}) => {
        // A material that isn't in the list gives an empty object: the name becomes
        // `MATERIAL_GONE`, the unit stays undefined, and the row is still drawn with its quantity.
        const {name = MATERIAL_GONE, unit} = materials.find(one => one.id === material_id) ?? {};
        const label = `${name}: ${qtyWithUnit(qty, unit)}`;
        return fromCustomer ? (
          <Body key={id}>{label}</Body>
        ) : (
          <Row
            key={id}
            label={`${label}${timesPrice(nearestKopeck(price))}`}
            value={formatRub(lineAmount(qty, price))}
          />
        );
      })}
      {!fromCustomer && <Row label="Итого" value={formatRub(total)} strong />}
      {!isLocked && <Muted>Ниже - править позиции, место, фото или разделить чек.</Muted>}
    </Card>
  );
}
