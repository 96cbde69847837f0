/*
 * Turns purchases into findings for the user: a total that its lines don't add up to, a unit price
 * far from the usual one, and an amount far above the usual. `purchaseErrors` passes each purchase
 * that the customer didn't supply through the sum check and then each of its lines through the
 * price check. Both checks return a list of one finding or none, which `flatMap` joins.
 * `unlikelyAmount` stands apart and only words a doubt that its caller already has.
 */
import type {AuditData, AuditFinding, AuditMaterial, AuditPurchase} from './audit-records';
import {mapById} from './group-by';
import type {Money} from './money';
import {amountOf, asPrinted, wholeRubles} from './money';
import {orOfPack, priceDeviation} from './usual-price';

/** Sums this close are the same. */
export const MONEY_TOLERANCE = 100;

export function purchaseErrors({
  purchases,
  materials,
  usualPrices,
  acceptedPrices,
}: AuditData): AuditFinding[] {
  // The price check gets the whole list of purchases besides the one in hand, because it has to
  // see where else a price was paid to report it once.
  const materialById = mapById(materials);
  return purchases
    .filter(purchase => !purchase.is_customer_supplied)
    .flatMap(purchase => [
      ...sumMismatch(purchase),
      ...asPrinted(purchase.items).flatMap(({material_id, price}) =>
        priceOutlier(
          purchase,
          price,
          usualPrices.get(material_id) ?? [],
          acceptedPrices.get(material_id) ?? [],
          materialById.get(material_id),
          purchases,
        ),
      ),
    ]);
}

function sumMismatch(purchase: AuditPurchase): AuditFinding[] {
  const {id, object_id, supplier, items} = purchase;
  // `??` falls back to the booked total for a null or absent printed one, but a printed zero still
  // counts as a total.
  const total = purchase.printed ?? purchase.total;
  const sum = amountOf(items);
  // The tolerance is inclusive: a difference of 100 passes, and 101 is reported.
  if (Math.abs(total - sum) <= MONEY_TOLERANCE) return [];
  return [
    {
      id: `sum:${id}`,
      kind: 'receipt_sum_mismatch',
      severity: 'warn',
      title: `Сумма чека не сходится${supplier ? ` · ${supplier}` : ''}`,
      detail: `Итог ${wholeRubles(total)}, по позициям ${wholeRubles(sum)}. Проверьте количество и цены в закупке.`,
      target: {screen: 'purchase', id, object_id},
    },
  ];
}

/**
 * The joint finding for two prices lists these same ids in `later`, so both places must build them
 * alike.
 */
const outlierId = (purchaseId: string, materialId: string) => `outlier:${purchaseId}:${materialId}`;

/** A card of which one price was called right may stand for parts of several; a digit too many is still an error. */
const isLikeAccepted = (price: Money, accepted: Money) =>
  Math.max(price, accepted) < Math.min(price, accepted) * 5;

function priceOutlier(
  {id, object_id}: AuditPurchase,
  price: Money,
  usual: readonly Money[],
  accepted: readonly Money[],
  material: AuditMaterial | undefined,
  purchases: readonly AuditPurchase[],
): AuditFinding[] {
  const deviation = priceDeviation(price, usual);
  if (!material || deviation === null) return [];
  // The limit is strict: beside an accepted 200, a price of 999 is alike and 1000 is not. Without
  // accepted prices nothing is.
  const isAccepted = (one: Money) => accepted.some(known => isLikeAccepted(one, known));
  // Where two prices are usual, accepting either settles the doubt about both, since they are told
  // as one finding.
  if ((usual.length > 1 ? usual : [price]).some(isAccepted)) return [];
  const {from, by} = deviation;
  const {name, unit} = material;
  const kind = {kind: 'purchase_price_outlier', severity: 'info'} as const;
  if (usual.length > 1) {
    // One finding for both: nobody knows which is right. A third less is only a cheaper shop.
    if (price !== Math.min(...usual)) return [];
    // Only the lower price gets this far. Every purchase with a line at either price is collected,
    // so that the later finding on whichever proves wrong is known by its id.
    const both = purchases.filter(({items}) =>
      items.some(line => line.material_id === material.id && usual.includes(line.price)),
    );
    return [
      {
        ...kind,
        id: `outlier:${material.id}`,
        later: both.map(one => outlierId(one.id, material.id)),
        title: `Цена «${name}» в двух закупках разная: ${usual.map(wholeRubles).join(' и ')}`,
        detail: 'Опечатка в цене или единице (метр/бухта)? Откройте ту закупку, где она.',
        target: {screen: 'material', id: material.id},
      },
    ];
  }
  // Whoever has hidden it once as right pays that price there.
  const isLikeIt = (line: AuditPurchase['items'][number]) =>
    line.material_id === material.id &&
    priceDeviation(line.price, usual) !== null &&
    !priceDeviation(line.price, [price]);
  // A line is like this one if it too deviates from the usual price but not from this price. Only
  // the first such purchase in the list reports it, so a price paid five times gives one finding;
  // reordering `purchases` would move the finding to another id.
  const first = purchases.find(one => !one.is_customer_supplied && one.items.some(isLikeIt));
  if (first && first.id !== id) return [];
  // The hint about a pack also decides the target below: with one the material's card opens, and
  // with an empty one this purchase.
  const other = orOfPack(price, from);
  return [
    {
      ...kind,
      id: outlierId(id, material.id),
      title: `Цена «${name}» в закупке отличается от обычной на ${Math.round(by * 100)} %`,
      detail: `В закупке ${wholeRubles(price)}, обычная ${wholeRubles(from)} за ${unit}. Опечатка в цене или единице (метр/бухта)?${other}`,
      // There all its purchases stand.
      target: other ? {screen: 'material', id: material.id} : {screen: 'purchase', id, object_id},
    },
  ];
}

export function unlikelyAmount({
  id,
  object_id,
  material_id,
  text,
}: AuditData['unlikelyAmounts'][number]): AuditFinding {
  // The id holds the material as well, because one purchase can have several doubtful amounts.
  return {
    id: `amount:${id}:${material_id}`,
    kind: 'purchase_qty_outlier',
    severity: 'info',
    title: 'Куплено намного больше обычного',
    detail: `${text} Лишняя цифра в количестве? Исправьте закупку.`,
    target: {screen: 'purchase', id, object_id},
  };
}
