/*
 * Checks what becomes of two drafts of the same days once one of them is sent. Phone and desk
 * start with the same books and each create a draft; the desk may type something into its own, the
 * phone sends the other, and after another round of syncs both must list the same live reports.
 */
import {expect, test} from 'vitest';
import {extraLine} from '#/domain';
import {addStockMaterial} from '#/reports/lines/additions';
import {startLines} from '#/reports/lines/draft-lines';
import {storeIntro} from '#/reports/records/intro';
import {createReport, getReportHead, saveDraft} from '#/reports/records/records';
import {sendReport} from '#/reports/sending/sent-reports';
import {column, openSyncingBooks} from '../../../../tests/sync/syncing-books';
import {DONE} from '../../../../tests/sync/three-devices';

test.each(['nothing', 'a line', 'material', 'a text'])(
  'once the phone has billed the days, the desk’s draft of them stays only with what was typed in it: %s',
  async typed => {
    const phone = await openSyncingBooks();
    const {site, material, buy, priced, work, later} = phone;
    work(priced('Розетка', 350_00), 10);
    const cable = material();
    buy(cable, 10, 100_00, site);
    const desk = await phone.secondPhone();
    const devices = [phone, desk];
    const meet = async () => {
      // The phone comes twice, since what the desk sends in its turn can reach it only on a later
      // sync.
      for (const device of [phone, desk, phone]) {
        later(60);
        desk.deps.at(phone.deps.now());
        expect(await device.sync()).toMatchObject(DONE);
      }
    };
    await meet();
    // No sync lies between the two calls, so each device makes a draft of its own for the same
    // days.
    const [ours, theirs] = devices.map(({db, deps}) =>
      createReport(db, site, period => startLines(db, site, period), deps),
    ) as [string, string];
    const {period_from: from, period_to: to} = getReportHead(phone.db, ours)!;
    const period = {from, to};
    const lines = startLines(phone.db, site, period);
    if (typed === 'a line') {
      const edited = [...lines, extraLine('Доставка', 'усл', 1, 500_00)];
      saveDraft(desk.db, theirs, {period, lines: edited}, desk.deps);
    }
    if (typed === 'material') {
      const taken = {materialId: cable, qty: 3, writeoff: true, markupPct: 0};
      const line = addStockMaterial(desk.db, {objectId: site, period, ...taken}, desk.deps);
      saveDraft(desk.db, theirs, {period, lines: [...lines, line]}, desk.deps);
    }
    if (typed === 'a text') storeIntro(desk.db, theirs, {typed: 'Добрый день!'}, desk.deps);
    sendReport(phone.db, ours, {period, lines, format: 'pdf'}, phone.deps);
    await meet();
    for (const {db} of devices) {
      const live = column(db, 'SELECT id FROM reports WHERE deleted_at IS NULL ORDER BY sent_at');
      // An unsent draft has no sent_at, and SQLite sorts null first, so the desk's draft stands
      // before the sent report.
      expect(live).toEqual(typed === 'nothing' ? [ours] : [theirs, ours]);
    }
  },
);
