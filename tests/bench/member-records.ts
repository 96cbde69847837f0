/*
 * Compares a crew member's saves and feed on his own object with the same on an owner's object,
 * both in one database and filled with equal numbers of records. `workedOn` fills an object and
 * returns the named cases to time, and `memberRecords` runs each case on both through `saveTime`,
 * which undoes the writes after every run. It prints the quickest time of each side and their
 * ratio.
 */
import type {Database} from '#/db/database';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {isBrigadeObject} from '#/ledger/crews/links';
import {brigadeRecordChipStates} from '#/ledger/crews/record-status';
import {getObjectFeed} from '#/ledger/feeds/journal';
import {createObject} from '#/ledger/objects/objects';
import {updateOutput} from '#/ledger/output/output-edits';
import {createOutput} from '#/ledger/output/outputs';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {offered, offeredWork, openMemberBooks} from '../team/member-books';
import {saveTime} from './ledger/timing';

const RECORDS = 20_000;
const A_DAY = 6;
const AIM = 2;
const ROUNDS = 8;
const TODAY = '2026-03-10';
const WORKS = ['Штроба', 'Кабель в гофре', 'Лоток'];

type Books = ReturnType<typeof openMemberBooks>;

/**
 * A bare date is parsed as UTC and printed as UTC, so the machine's time zone can't move the day:
 * `daysAgo(30)` is 2026-02-08.
 */
const daysAgo = (days: number) =>
  new Date(Date.parse(TODAY) - days * 86_400_000).toISOString().slice(0, 10);

/** The same years of work on any object, and what is timed there. */
function workedOn({db, deps}: Books, object_id: string, material_id: string) {
  // Read once, so the object's works must be in place before `workedOn` is called.
  const items = listObjectPrice(db, object_id).map(({object_work_id}) => ({
    object_work_id,
    qty: 2,
  }));
  const used = {material_id, qty: 1};
  const output = {object_id, work_date: TODAY, items, writeoffs: [used]};
  const purchase = {object_id, doc_date: TODAY, items: [{material_id, qty: 50, price: 60_00}]};
  let last = '';
  db.transaction(tx => {
    for (let n = 0; n < RECORDS; n++) {
      // Days are counted back from the last record: n = 0 falls 3333 days ago, n = 19,999 today.
      const day = daysAgo(Math.floor((RECORDS - 1 - n) / A_DAY));
      // The first record is a purchase, so there is stock before an output uses any. The last one
      // is an output, which leaves in `last` one dated today for the edit.
      if (n % A_DAY === 0) createManualPurchase(tx, {...purchase, doc_date: day}, deps);
      else last = createOutput(tx, {...output, work_date: day}, deps);
    }
  });
  return {
    'output: new': (tx: Database) => createOutput(tx, output, deps),
    'output: edit': (tx: Database) => updateOutput(tx, last, output, deps),
    'purchase: new': (tx: Database) => createManualPurchase(tx, purchase, deps),
    'write-off: new': (tx: Database) => createManualWriteoff(tx, {...used, object_id}, deps),
    'feed of a month, with chips': (tx: Database) => {
      const days = getObjectFeed(tx, object_id, daysAgo(30), TODAY);
      // On a personal object the case ends here, so its time is that of the feed alone.
      if (!isBrigadeObject(tx, object_id)) return;
      const events = days.flatMap(day => day.events);
      for (const kind of ['output', 'purchase', 'writeoff'] as const) {
        const ids = events.filter(event => event.kind === kind).map(({id}) => id);
        brigadeRecordChipStates(tx, `${kind}s`, ids);
      }
    },
  };
}

/** Times a member's saves and feed on an owner's object against those on an object of his own. */
export function memberRecords(): void {
  const books = openMemberBooks();
  const {db, deps} = books;
  books.mirror([offered(WORKS.map((name, n) => offeredWork(n + 1, name, 54_00)))]);
  for (const name of WORKS) createWorkType(db, {name, unit: 'м', default_price: 54_00}, deps);
  const personal = workedOn(books, createObject(db, {name: 'Свой'}, deps), books.material());
  const crew = workedOn(books, books.site, books.material({name: 'Провод'}));
  books.sent(1, 'pending');

  console.log(`ms, ${RECORDS} records on each`.padEnd(32), ' personal', '     crew');
  for (const name of Object.keys(crew) as (keyof typeof crew)[]) {
    // `saveTime` calls the outer function off the clock and times the one it returns, so the whole
    // case has to sit in the inner one.
    const time = (cases: typeof crew) => saveTime(books, tx => () => cases[name](tx));
    let [own, owners] = [Infinity, Infinity];
    // In turns, so that a busy moment of the machine doesn't fall on one side alone.
    for (let round = 0; round < ROUNDS; round++) {
      own = Math.min(own, time(personal));
      owners = Math.min(owners, time(crew));
    }
    const columns = [own, owners].map(ms => ms.toFixed(2).padStart(9));
    // With 10 ms against 25 this gives "× 2.50, over 2"; the aim only adds a note and stops
    // nothing.
    const ratio = `× ${(owners / own).toFixed(2)}${owners > AIM * own ? `, over ${AIM}` : ''}`;
    console.log(name.padEnd(32), ...columns, ' ', ratio);
  }
}
