/*
 * Fills a test phone's books, mostly through the app's own ledger functions, so the rows are like
 * those a user makes. enterWork lays the base on which phoneWith and enterEverything build. Files
 * go through phone.keep first, so an address written into the books has content behind it.
 * insertRow goes past the ledger and writes straight into a table.
 */
import {sql} from 'drizzle-orm';
import {stamp} from '#/db/deps';
import {reports} from '#/db/schema/records';
import {setSetting} from '#/db/settings';
import {deletePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {enqueueJob, saveJobDraft} from '#/ledger/jobs/jobs';
import {createObject} from '#/ledger/objects/objects';
import {EMPTY_DRAFT, saveManualDraft} from '#/ledger/output/output-drafts';
import {createOutput} from '#/ledger/output/outputs';
import {addObjectWork} from '#/ledger/prices/object-price-list';
import {createMaterial} from '#/ledger/stock/materials';
import {ensureTeamTriggers} from '#/sync/capture/triggers';
import {BackupPhone} from './phone';

const DAY = '2026-03-10';

/** An object with a day's work, whose photo is "photos/{name}.jpg". */
export function enterWork(phone: BackupPhone, name: string): string {
  const {db, deps} = phone;
  // The order is fixed by the ids: the work needs its object, and the output needs both.
  const object_id = createObject(db, {name}, deps);
  const object_work_id = addObjectWork(db, object_id, {name, unit: 'м', price: 100}, deps);
  const photo_uris = [phone.keep(`photos/${name}.jpg`)];
  const items = [{object_work_id, qty: 2}];
  createOutput(db, {object_id, work_date: DAY, items, writeoffs: [], photo_uris}, deps);
  return object_id;
}

/**
 * Two phones given different documents folders hold different addresses for the same photo name.
 */
export function phoneWith(name: string, documents?: string): BackupPhone {
  const phone = new BackupPhone({documents});
  enterWork(phone, name);
  return phone;
}

/** Crews see every object, and each change goes into the outbox. */
export function shareObjects(phone: BackupPhone): void {
  ensureTeamTriggers(phone.db);
  // Arming comes before the sharing, so that the update of the objects is itself made with the
  // triggers on.
  phone.sql.exec('UPDATE _team_state SET armed = 1');
  phone.sql.run('UPDATE objects SET shared_at = ?', [phone.deps.now()]);
}

/** Books with a file in every place where they can name one. */
export function enterEverything(phone: BackupPhone): void {
  const {db, deps} = phone;
  const object_id = enterWork(phone, 'house');
  const material_id = createMaterial(db, {name: 'Кабель', unit: 'м', is_consumable: false}, deps);
  const buy = (photo: string) => {
    const photo_uris = [phone.keep(`receipts/${photo}.jpg`)];
    const items = [{material_id, qty: 10.5, price: 4000}];
    return createManualPurchase(db, {doc_date: DAY, items, photo_uris}, deps);
  };
  buy('bought');
  // The purchase is deleted, but its photo was kept under an address of its own.
  deletePurchase(db, buy('in-trash'), deps);

  // This photo is named by a draft alone, with no output behind it.
  const photos = [phone.keep('photos/unsaved.jpg')];
  saveManualDraft(db, object_id, {...EMPTY_DRAFT, date: DAY, photos}, deps);

  // Of three pages the first becomes the job's payload, and pages 2 and 3 go into its context as
  // extra addresses.
  const [first, ...extra_uris] = [1, 2, 3].map(page => phone.keep(`receipts/page-${page}.jpg`));
  const context = {kind: 'receipt' as const, object_id, ctx: {}, extra_uris};
  const job = enqueueJob(db, {payload_uri: first!, context}, deps);
  // The job's draft names one more photo, apart from the pages it was queued with.
  saveJobDraft(db, job, {photos: [phone.keep('receipts/confirming.jpg')]}, deps);

  const period = {period_from: DAY, period_to: DAY, total_fact: 200, total_billed: 200};
  db.insert(reports)
    .values({...stamp(deps), object_id, ...period, sent_at: deps.now()})
    .run();
  setSetting(db, 'profile_name', 'Иван', deps);
  // Written in another order than that of their ids.
  db.run(sql`update purchases set rowid = 100 - rowid`);
}

/** Any values for the columns of a table that need one, with those given. */
export function insertRow(
  phone: BackupPhone,
  table: string,
  values: Record<string, string | number>,
) {
  // Finds the columns that an INSERT can't leave out: NOT NULL and without a default. Each gets a
  // new id as filler, so the caller must give a value wherever such a text won't do, as for a
  // reference or a number.
  const needed = phone.sql.all<{name: string}>(
    'SELECT name FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL',
    [table],
  );
  const row = {
    ...Object.fromEntries(needed.map(({name}) => [name, phone.deps.newId()])),
    ...values,
  };
  // Names can't be bound as parameters, so table and columns go into the text and only the values
  // are bound. Keys and values of one object come in the same order, which keeps them paired.
  const columns = Object.keys(row);
  phone.sql.run(
    `INSERT INTO ${table} (${columns.join()}) VALUES (${columns.map(() => '?').join()})`,
    Object.values(row),
  );
}
