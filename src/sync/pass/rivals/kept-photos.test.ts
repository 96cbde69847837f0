/*
 * Checks that photos stay with a record that the desk corrects before all of them have reached the
 * server. The phone enters an output or a purchase, its uploads are dropped or held up, and the
 * desk corrects the record it has pulled. Once the faults are lifted and both have synced, each
 * device must count all the photos on the live version.
 */
import {expect, test} from 'vitest';
import {getPurchaseForEdit, updatePurchase} from '#/ledger/buying/purchase-edits';
import {createManualPurchase} from '#/ledger/buying/purchases';
import {getOutputForEdit, updateOutput} from '#/ledger/output/output-edits';
import {column, openSyncingBooks, UPLOAD} from '../../../../tests/sync/syncing-books';
import type {Device} from '../../../../tests/sync/three-devices';

const DAY = '2026-03-10';
const DONE = {kind: 'done', result: {pending: 0, quarantined: 0}};

type Books = Awaited<ReturnType<typeof openSyncingBooks>>;

interface Story {
  enter: (books: Books) => void;
  correct: (desk: Device) => void;
  photos: (device: Device) => number | undefined;
}

/**
 * Looked up afresh for each use, since a correction puts a record with a new id in the old one's
 * place.
 */
const live = ({db}: Device, table: string) =>
  column(db, `SELECT id FROM ${table} WHERE deleted_at IS NULL`).at(-1)!;

const STORIES: Record<string, Story> = {
  output: {
    enter: ({work, priced, photo}) =>
      void work(priced('Розетка', 300), 1, DAY, {photo_uris: [photo('wall')]}),
    correct: desk => {
      const {output, items} = getOutputForEdit(desk.db, live(desk, 'outputs'))!;
      const lines = items.map(({object_work_id}) => ({object_work_id, qty: 2}));
      updateOutput(desk.db, output.id, {...output, items: lines, writeoffs: []}, desk.deps);
    },
    photos: device => getOutputForEdit(device.db, live(device, 'outputs'))?.photos.length,
  },
  purchase: {
    enter: ({db, deps, site, material, photo}) => {
      const items = [{material_id: material(), qty: 5, price: 100}];
      const photo_uris = [photo('receipt'), photo('sacks')];
      createManualPurchase(db, {doc_date: DAY, object_id: site, items, photo_uris}, deps);
    },
    correct: desk => {
      const {purchase, items, photos} = getPurchaseForEdit(desk.db, live(desk, 'purchases'))!;
      const lines = items.map(line => ({...line, qty: 6}));
      const corrected = {...purchase, items: lines, photo_uris: photos};
      updatePurchase(desk.db, purchase.id, corrected, desk.deps);
    },
    photos: device => getPurchaseForEdit(device.db, live(device, 'purchases'))?.photos.length,
  },
};

test.each<[keyof typeof STORIES, count: number, gone: number, when: 'before' | 'while']>([
  ['output', 1, 0, 'before'],
  ['output', 1, 0, 'while'],
  ['purchase', 2, 0, 'before'],
  ['purchase', 2, 0, 'while'],
  ['purchase', 2, 1, 'before'],
  ['purchase', 2, 1, 'while'],
])(
  'of the %s all photos (%i) stay when %i have gone up and the desk corrects it %s the next one does',
  async (kind, count, gone, when) => {
    const {enter, correct, photos} = STORIES[kind]!;
    const phone = await openSyncingBooks();
    const {standIn, later, deps} = phone;
    const desk = await phone.secondPhone();
    for (const device of [phone, desk, phone]) await device.sync();
    enter(phone);
    // The desk has to pull the record before it can correct it, and its clock is set past the
    // phone's entry so that the correction is later.
    const correctThere = async () => {
      later(60);
      desk.deps.at(deps.now());
      await desk.sync();
      correct(desk);
      expect(await desk.sync()).toMatchObject(DONE);
    };
    // Added ahead of the fault below, so that the first upload goes through and only the second
    // photo meets it.
    if (gone > 0) standIn.faults.add(UPLOAD, (request, pass) => pass(request), gone);
    if (when === 'before') standIn.faults.dropRequest(UPLOAD, Infinity);
    else {
      // The correction runs inside the upload request: the record is on the server by then, this
      // photo isn't yet.
      standIn.faults.add(UPLOAD, async (request, pass) => {
        await correctThere();
        return pass(request);
      });
    }
    // The outcome isn't checked, as this pass can't finish its work while uploads are dropped.
    await phone.sync();
    standIn.faults.clear();
    if (when === 'before') await correctThere();
    later(3600);
    desk.deps.at(deps.now());
    for (const device of [phone, desk, phone, desk]) {
      expect(await device.sync()).toMatchObject(DONE);
    }
    // Where one of two photos had gone up already, both the early and the late one must hang on
    // the desk's version.
    expect([photos(phone), photos(desk)]).toEqual([count, count]);
  },
);
