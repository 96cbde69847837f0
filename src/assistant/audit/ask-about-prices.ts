/*
 * Chains the questions that stand between an entered purchase and `goOn`: zero prices, then
 * doubtful prices, then doubtful amounts. Each dialog gets the next step as its `onPress`, so the
 * steps are defined in reverse and the last line starts the chain.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {formatDate} from '#/domain';
import type {PurchaseForEdit} from '#/ledger/buying/purchase-edits';
import type {PurchaseInput} from '#/ledger/buying/purchases';
import {amountDoubts} from '#/ledger/buying/unlikely-amounts';
import {acceptPrices} from '#/ledger/dismissed-findings';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {purchaseRoute} from '#/widgets/forms/ask-about-bought';
import {askAboutCount} from '#/widgets/forms/ask-about-count';
import {priceDoubts} from './audited-purchases';

const PRICE_LATER = 'Если цена станет известна позже, впишите её в эту закупку.';
const OF_A_PACK =
  'Опечатка или цена бухты, рулона, листа, упаковки? Тогда впишите, сколько в ней всего, и цену за единицу.';

/** For whatever books a purchase that was typed, read or told. */
export function askAboutPrices(
  db: Database,
  purchase: PurchaseInput,
  edited: PurchaseForEdit | null,
  goOn: () => void,
): void {
  const text = edited ? 'Сохранить всё равно' : 'Провести всё равно';
  const {free, slips, prices, earlier} = priceDoubts(db, purchase, edited);
  // Of a corrected one its new sum has been asked about.
  const amounts = edited ? [] : amountDoubts(db, purchase);
  const askAboutAmounts = () => askAboutCount(amounts, {text, onPress: goOn});
  // The odd price may be that of an older purchase, so `earlier` adds a second way out, and `mend`
  // then says "here" to tell the two apart.
  const toEarlier = earlier && {
    text: `Исправить закупку от ${formatDate(earlier.doc_date)}`,
    onPress: () => router.push(purchaseRoute(earlier.id)),
  };
  const help = {
    advice: OF_A_PACK,
    mend: toEarlier ? 'Исправить здесь' : 'Исправить',
    ways: toEarlier ? [toEarlier] : [],
  };
  // The accepted prices are recorded before `goOn` runs, and the amounts are asked about whatever
  // `attempt` returns.
  const accept = () => {
    attempt(() => acceptPrices(db, prices, seedDeps));
    askAboutAmounts();
  };
  const askAboutSlips = () => askDespite('Проверьте цену', slips, {text, onPress: accept}, help);
  askDespite('Цена 0 ₽?', free, {text, onPress: askAboutSlips}, {advice: PRICE_LATER});
}
