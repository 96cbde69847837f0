/*
 * Two phones each add the same work to one object, at 700 and an hour later at 701, and both lines
 * reach the server before either phone has heard of the other's. The migration is then run anew on
 * both, and two further rounds must leave one live line at the later price, whichever phone sent
 * first.
 */
import {sql} from 'drizzle-orm';
import {expect, test} from 'vitest';
import madeHere from '#/db/migrations/0039_made_here';
import {runScript} from '#/db/script';
import {addKnownWorkToObject} from '#/ledger/prices/object-price-list';
import {createWorkType} from '#/ledger/prices/work-types';
import {column, openSyncingBooks, PULL, PUSH} from '../../../../tests/sync/syncing-books';

test.each([0, 1])(
  'price lines that two devices sent at once with an earlier release are joined: %i first',
  async first => {
    const books = await openSyncingBooks();
    const {db, deps, site, standIn, onServer} = books;
    const work = createWorkType(db, {name: 'Щит', unit: 'шт', default_price: 500}, deps);
    addKnownWorkToObject(db, books.object('Сарай'), work, 500, deps);
    const desk = await books.secondPhone();
    for (const device of [books, desk, books]) await device.sync();
    const devices = [books, desk];
    for (const [i, device] of devices.entries()) {
      device.deps.at(`2026-05-04T1${i}:00:00.000Z`);
      addKnownWorkToObject(device.db, site, work, 700 + i, device.deps);
    }
    // The other phone's whole run fits in before this push is passed on, so the server takes both
    // lines. Dropping the next pull ends the run as `retry`, before this phone learns of the rival
    // line.
    standIn.faults.add(PUSH, async (request, pass) => {
      await devices[first]!.sync();
      const answer = await pass(request);
      standIn.faults.dropRequest(PULL);
      return answer;
    });
    expect(await devices[1 - first]!.sync()).toMatchObject({kind: 'retry'});

    for (const device of devices) {
      device.db.run(sql`ALTER TABLE _team_versions DROP COLUMN made_here`);
      runScript(device.db, madeHere);
      device.deps.at('2026-05-05T09:00:00.000Z');
    }
    for (const device of [...devices, ...devices]) {
      expect(await device.sync()).toMatchObject({kind: 'done'});
    }
    const prices = `SELECT price FROM object_works WHERE object_id = '${site}' AND deleted_at IS NULL`;
    expect(devices.map(device => column(device.db, prices))).toEqual([[701], [701]]);
    const lines = onServer('object_works').filter(({data}) => data.object_id === site);
    expect(lines.filter(({deleted}) => !deleted)).toHaveLength(1);
  },
);
