import {lineAmount, roundMoney} from './money';
import type {Money} from './money';
import {requirePositiveQty, roundQty} from './quantity';
import type {Quantity} from './quantity';

/** The stock of one material. The customer's part costs nothing and never touches the average. */
export interface StockBalance {
  /** Everything in stock, the customer's part included; may be negative. */
  qty: Quantity;
  customerQty: Quantity;
  /** Moving average purchase price of the owner's part. */
  avgPrice: Money;
}

interface WriteoffSplit {
  customerQty: Quantity;
  ownQty: Quantity;
  cost: Money;
  next: StockBalance;
}

function ownPart(stock: StockBalance): Quantity {
  return roundQty(stock.qty - Math.max(0, stock.customerQty));
}

export function applyIncoming(
  stock: Pick<StockBalance, 'qty' | 'avgPrice'>,
  qty: Quantity,
  price: Money,
): Pick<StockBalance, 'qty' | 'avgPrice'> {
  requirePositiveQty('Количество прихода', qty);
  return {
    qty: roundQty(stock.qty + qty),
    avgPrice:
      stock.qty > 0
        ? roundMoney((stock.qty * stock.avgPrice + qty * price) / (stock.qty + qty))
        : price,
  };
}

/** What a material costs of which there were two cards; what is owed has no price. */
export function mergedAverage(
  kept: Pick<StockBalance, 'qty' | 'avgPrice'>,
  dropped: Pick<StockBalance, 'qty' | 'avgPrice'>,
): Money {
  const [own, more] = [Math.max(0, kept.qty), Math.max(0, dropped.qty)];
  if (own + more === 0) return kept.avgPrice || dropped.avgPrice;
  return roundMoney((own * kept.avgPrice + more * dropped.avgPrice) / (own + more));
}

export function incomingOwn(stock: StockBalance, qty: Quantity, price: Money): StockBalance {
  const own = {qty: ownPart(stock), avgPrice: stock.avgPrice};
  return {
    qty: roundQty(stock.qty + qty),
    customerQty: stock.customerQty,
    avgPrice: applyIncoming(own, qty, price).avgPrice,
  };
}

export function incomingCustomer(stock: StockBalance, qty: Quantity): StockBalance {
  requirePositiveQty('Количество прихода', qty);
  return {
    qty: roundQty(stock.qty + qty),
    customerQty: roundQty(stock.customerQty + qty),
    avgPrice: stock.avgPrice,
  };
}

export function writeoffCost(qty: Quantity, price: Money): Money {
  return lineAmount(qty, price);
}

/** Takes the customer's part first: pass as `customerQty` only what this write-off may take of it. */
export function writeoffSplit(stock: StockBalance, qty: Quantity): WriteoffSplit {
  requirePositiveQty('Количество списания', qty);
  const customerQty = roundQty(Math.min(qty, Math.max(0, stock.customerQty)));
  const ownQty = roundQty(qty - customerQty);
  return {
    customerQty,
    ownQty,
    cost: writeoffCost(ownQty, stock.avgPrice),
    next: {
      qty: roundQty(stock.qty - qty),
      customerQty: roundQty(stock.customerQty - customerQty),
      avgPrice: stock.avgPrice,
    },
  };
}

export function returnWriteoff(
  stock: StockBalance,
  qty: Quantity,
  customerQty: Quantity,
): StockBalance {
  return {
    qty: roundQty(stock.qty + qty),
    customerQty: roundQty(stock.customerQty + customerQty),
    avgPrice: stock.avgPrice,
  };
}
