/*
 * Decides what can be done with an object as a whole and words the questions asked before it. The
 * functions only describe: they return rows, messages and answers with flags, and change nothing
 * themselves. The caller shows them and acts on the `action`, status, flag or destination that was
 * chosen. Stock and prices have to be read beforehand and passed in.
 */
import type {Money, ObjectStatus} from '#/domain';
import {qtyWithUnit} from '#/domain';
import {oldPricesNote} from '#/ledger/prices/object-price-list';
import type {StockLine} from '#/ledger/stock/warehouse';
import type {MenuRow} from '#/ui/kit/MenuGroup';

/**
 * The handler is left out of the row, and `action` tells the caller which one to attach.
 */
type MenuEntry = Omit<MenuRow, 'onPress'> & {action: 'edit' | 'status' | 'archive' | 'delete'};

/** What changes the object itself, as far as its state allows. */
export function objectMenu(
  status: ObjectStatus,
  deletable: boolean,
  isDeleting = false,
): MenuEntry[] {
  const rows: MenuEntry[] = [
    {
      action: 'edit',
      icon: 'pencil',
      title: 'Изменить данные объекта',
      hint: 'название, заказчик, адрес, сроки',
    },
    {
      action: 'status',
      icon: 'check',
      title: status === 'active' ? 'Завершить объект' : 'Вернуть в работу',
    },
  ];
  // Deleting and archiving exclude each other, and deletion takes precedence where it is possible,
  // even for an archived object. While it runs, only the wording of the row changes.
  if (deletable) {
    rows.push({
      action: 'delete',
      icon: 'trash-2',
      title: isDeleting ? 'Удаляем объект...' : 'Удалить объект',
      hint: isDeleting ? 'спрашиваем сервер о записях бригад' : 'записей по объекту нет',
    });
  } else if (status !== 'archived') {
    rows.push({
      action: 'archive',
      icon: 'boxes',
      title: 'Убрать в архив',
      hint: 'деньги и история останутся',
    });
  }
  return rows;
}

interface FinishDialog {
  title: string;
  message: string;
  /** The status that the answers give the object. */
  to: ObjectStatus;
  /**
   * `opensPrices` is set only on the answer that leads on to the price list; a missing one means
   * no.
   */
  answers: {text: string; movesLeftovers: boolean; opensPrices?: boolean}[];
}

/** Asks before an object is finished, or taken up again; `movable` is the user's own material there. */
export function finishDialog(
  name: string,
  status: ObjectStatus,
  movable: readonly StockLine[],
  prices: readonly {price: Money; default_price: Money}[] = [],
): FinishDialog {
  // Covers done and archived objects alike, and both go back to active. What lies there isn't
  // mentioned, as it stays where it is.
  if (status !== 'active') {
    const yes = {text: 'Да', movesLeftovers: false};
    const dialog = {title: 'Вернуть в работу?', to: 'active'} as const;
    const note = oldPricesNote(prices);
    // Without a note on prices there is nothing to choose between, so a plain yes is enough.
    if (!note) return {...dialog, message: name, answers: [yes]};
    return {
      ...dialog,
      message: `${name}\n\n${note}`,
      answers: [yes, {...yes, text: 'Вернуть и проверить цены', opensPrices: true}],
    };
  }
  // Counts the own part alone: a line with 1200.5 own and 3 of the customer's is named with
  // 1200.5.
  const left = movable.map(line => `${line.name} ${qtyWithUnit(line.own, line.unit)}`);
  const title = 'Завершить объект?';
  // With nothing to move, the question about leftovers would be empty, so only the finishing is
  // confirmed.
  if (left.length === 0) {
    return {title, message: name, to: 'done', answers: [{text: 'Да', movesLeftovers: false}]};
  }
  return {
    title,
    message: `${name}\n\nНа объекте осталось: ${left.join(', ')}.`,
    to: 'done',
    answers: [
      {text: 'Завершить и переместить остатки', movesLeftovers: true},
      {text: 'Завершить, материал оставить', movesLeftovers: false},
    ],
  };
}

/** Asks whether a new object is the one of that name: an old customer may have called again. */
export function namesakeDialog(
  {name, status}: {name: string; status: ObjectStatus},
  prices: readonly {price: Money; default_price: Money}[],
): {message: string; answers: {text: string; opensPrices: boolean}[]} {
  const question = `«${name}» - это он?`;
  const yes = {text: 'Да, взять его', opensPrices: false};
  // An object in work isn't taken up again, so neither its return nor its prices are mentioned,
  // even if these are below the default.
  if (status === 'active') return {message: question, answers: [yes]};
  const note = oldPricesNote(prices);
  // Unlike in `finishDialog`, the answer that opens the prices comes first here, before the plain
  // yes.
  return {
    message: [`${question} Тогда он вернётся в работу.`, note].filter(Boolean).join('\n\n'),
    answers: note ? [{text: 'Взять и проверить цены', opensPrices: true}, yes] : [yes],
  };
}

/**
 * Limits the objects only; with the warehouse the dialog offers up to six places.
 */
const MOST_DESTINATIONS = 5;

interface LeftoverDialog {
  title: string;
  message: string;
  /** Where the material can go; null is the warehouse. */
  destinations: {text: string; to: string | null}[];
}

/** Asks where own material goes; `objects` are the others in work, the newest first. */
export function leftoverDialog(
  lines: readonly StockLine[],
  objects: readonly {id: string; name: string}[],
  hasCustomers: boolean,
  hasOtherDevice = false,
): LeftoverDialog {
  // Gives the own amounts only, as the customer's material doesn't move; the advice below says so
  // when there is some.
  const amounts = lines.map(line => `${line.name} - ${qtyWithUnit(line.own, line.unit)}`);
  const staying = hasCustomers ? 'Материал заказчика останется на объекте. ' : '';
  const advice = `${staying}По одной позиции - плитка «Переместить».`;
  // The list of objects is cut from its end, which drops the oldest only if the caller has sorted
  // it newest first. Without other objects the warehouse is the single destination.
  return {
    title: 'Куда переместить остатки?',
    message: `${amounts.join('\n')}\n\n${advice}`,
    destinations: [
      {text: hasOtherDevice ? 'На склад этого устройства' : 'На склад', to: null},
      ...objects.slice(0, MOST_DESTINATIONS).map(({id, name}) => ({text: `На «${name}»`, to: id})),
    ],
  };
}
