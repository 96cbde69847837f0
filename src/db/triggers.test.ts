/*
 * Runs plain Drizzle statements against a fresh in-memory database and watches what the SQLite
 * triggers do in answer. The first group measures how far a change raises the revision held in the
 * backup state row. The second puts a transfer marker on one of two otherwise equal objects and
 * checks that changes touching the marked one are refused, while the same changes to its twin
 * pass. No service code stands between a test and its table, so a failure points to the triggers
 * or the schema.
 */
import {eq, getTableName, sql} from 'drizzle-orm';
import {beforeEach, describe, expect, it} from 'vitest';
import {fixedDeps, memoryDb} from '../../tests/support';
import type {Database} from './database';
import {stamp} from './deps';
import {schema} from './schema';
import {
  cashOps,
  materials,
  objects,
  outputPhotos,
  outputs,
  stockMoves,
  writeoffs,
} from './schema/ledger';
import {backupState, contentPacks, llmJobs, settings} from './schema/records';
import {razuTransferMarkers, teamState} from './schema/team';

/**
 * One set of deps serves the whole file, but the database is replaced before each test, so
 * revisions and markers never carry over.
 */
const deps = fixedDeps();
let db: Database;
beforeEach(() => {
  db = memoryDb();
});

describe('the data revision', () => {
  const revision = () => db.select().from(backupState).get()?.revision;

  /** By how much `change` raises the revision. */
  function raised(change: () => unknown): number {
    // The difference is taken rather than the absolute number, since rows inserted earlier in the
    // same test have raised the revision already.
    const before = revision() ?? 0;
    change();
    return (revision() ?? 0) - before;
  }

  // Triggers fire per row, not per statement: one insert of two rows raises the revision by 2. The
  // update that sets each name to itself also gives 2, because for this table no comparison of old
  // and new values is made.
  it('begins at 1 and counts changed rows, also when no value changes', () => {
    expect(revision()).toBe(1);
    const house = {...stamp(deps), name: 'Дом'};
    const flat = {...stamp(deps), name: 'Квартира'};
    expect(raised(() => db.insert(objects).values([house, flat]).run())).toBe(2);
    expect(raised(() => db.run(sql`UPDATE objects SET name = name`))).toBe(2);
    expect(raised(() => db.delete(objects).where(eq(objects.id, flat.id)).run())).toBe(1);
  });

  // The counter is raised inside the transaction of the change itself, so a rollback takes back
  // both together.
  it('goes back with a change that is undone', () => {
    const change = () =>
      db.transaction(tx => {
        tx.insert(objects)
          .values({...stamp(deps), name: 'Дом'})
          .run();
        // Throwing out of the callback is what makes Drizzle roll back; the insert before it had
        // already run.
        throw new Error('undone');
      });
    // The inner expect catches the error, so that the helper goes on to read the revision after
    // the rollback.
    expect(raised(() => expect(change).toThrow('undone'))).toBe(0);
  });

  // Guards the list of triggers against the schema: a table added there without its three triggers
  // fails here, unless its name is among the exceptions below.
  it('covers every table that a backup carries and no other', () => {
    const covered = db.all<{tbl_name: string; n: number}>(sql`
      SELECT tbl_name, count(*) AS n FROM sqlite_master
      WHERE type = 'trigger' AND name LIKE 'backup_dirty_%' GROUP BY tbl_name
    `);
    const carried = Object.values(schema)
      .map(getTableName)
      .filter(
        name =>
          !/^(_team_|razu_)/.test(name) &&
          !['content_packs', 'backup_state', 'report_link_revocations'].includes(name),
      );
    // Equality takes order into account, so the schema names are sorted to line up with the
    // grouped rows.
    expect(covered).toEqual(carried.sort().map(tbl_name => ({tbl_name, n: 3})));

    // Tries the exceptions by writing to two of the tables left out above; the sum for both writes
    // must stay 0.
    const pack = {kind: 'preset', key: 'x', version: 1, payload_json: '{}'} as const;
    expect(
      raised(() => {
        db.insert(contentPacks)
          .values({...stamp(deps), ...pack, fetched_at: deps.now()})
          .run();
        db.update(teamState).set({armed: 1}).run();
      }),
    ).toBe(0);
  });

  // Settings differ from the other tables: here a rewrite of the same value must not count, even
  // when the time of the update moves on.
  it('counts a setting only when its value, key or deletion changes', () => {
    const row = {...stamp(deps), key: 'theme_mode', value: 'dark'};
    // There is no condition because the table holds just the one row inserted below.
    const set = (change: Partial<typeof settings.$inferInsert>) =>
      raised(() => db.update(settings).set(change).run());

    expect(raised(() => db.insert(settings).values(row).run())).toBe(1);
    expect(set({value: 'dark', updated_at: '2026-03-11T09:00:00.000Z'})).toBe(0);
    expect(set({value: 'light'})).toBe(1);
    // Going from a text to null counts, and null to null does not. An ordinary SQL comparison with
    // null yields null in both cases, so the trigger needs one that treats null as a value.
    expect(set({value: null})).toBe(1);
    expect(set({value: null})).toBe(0);
    expect(set({deleted_at: deps.now()})).toBe(1);
    // The row was marked as deleted a step earlier, yet removing it for good counts once more.
    expect(raised(() => db.delete(settings).run())).toBe(1);
  });

  // Insert, update and delete are added up, so one counted operation is enough to fail. If the
  // last backed-up revision were counted, noting it would itself raise the revision.
  it.each(['backup_last_revision', 'device_token', 'ai_consent_sync'])(
    'passes over the setting %s',
    key => {
      expect(
        raised(() => {
          db.insert(settings)
            .values({...stamp(deps), key, value: '1'})
            .run();
          db.update(settings).set({value: '2'}).run();
          db.delete(settings).run();
        }),
      ).toBe(0);
    },
  );
});

describe('an object that an earlier release moved out to a crew', () => {
  const [locked, free] = ['locked', 'free'];
  // The given id replaces the stamped one, so that the changes below can address rows by names
  // such as "locked-output".
  const base = (id: string) => ({...stamp(deps), id});

  beforeEach(() => {
    db.insert(objects)
      .values([locked, free].map(id => ({...base(id), name: id})))
      .run();
    db.insert(materials)
      .values({...base('cable'), name: 'Кабель', unit: 'м'})
      .run();
    // Both objects get the same set of rows, which leaves the marker as the only difference
    // between them.
    for (const object_id of [locked, free]) {
      const of = `${object_id}-`;
      db.insert(outputs)
        .values({
          ...base(`${of}output`),
          object_id,
          work_date: '2026-03-10',
          source: 'manual',
          total: 0,
        })
        .run();
      db.insert(cashOps)
        .values({
          ...base(`${of}cash`),
          object_id,
          kind: 'in',
          amount: 1,
          op_date: '2026-03-10',
          category: 'customer_payment',
        })
        .run();
      db.insert(stockMoves)
        .values({
          ...base(`${of}move`),
          material_id: 'cable',
          to_object_id: object_id,
          qty: 1,
          move_date: '2026-03-10',
        })
        .run();
      // A job has no object column filled here; it is tied to its object only through the JSON in
      // its context.
      db.insert(llmJobs)
        .values({...base(`${of}job`), kind: 'voice_output', context_json: context(object_id)})
        .run();
    }
    // This must come last: with the active marker in place, the setup could no longer insert a
    // stock move to the locked object.
    db.insert(razuTransferMarkers)
      .values({
        id: 'marker',
        object_id: locked,
        space_id: 'space',
        phase: 'active',
        source_fingerprint: '',
        archive_json: '[]',
        backup_uri: '',
        workspace_uri: '',
        created_at: deps.now(),
        updated_at: deps.now(),
      })
      .run();
  });

  const context = (object_id: string) => JSON.stringify({object_id});
  const move = {material_id: 'cable', qty: 1, move_date: '2026-03-10'};

  // Each entry builds a statement for the given object without running it. They reach the object
  // by different ways: directly, through an output, or through JSON. Sending a move elsewhere and
  // clearing a job's context leave no trace of the object in the new row, so the triggers must
  // look at the old row too.
  const changes: [string, (object: string) => {run(): unknown}][] = [
    ['rename the object', id => db.update(objects).set({name: 'Дом'}).where(eq(objects.id, id))],
    [
      'add a photo to an output',
      id =>
        db
          .insert(outputPhotos)
          .values({...stamp(deps), output_id: `${id}-output`, uri: 'file://a'}),
    ],
    ['delete a cash operation', id => db.delete(cashOps).where(eq(cashOps.id, `${id}-cash`))],
    [
      'move stock there',
      id =>
        db
          .insert(stockMoves)
          .values({...stamp(deps), ...move, from_object_id: free, to_object_id: id}),
    ],
    [
      'send a move elsewhere',
      id =>
        db
          .update(stockMoves)
          .set({to_object_id: free})
          .where(eq(stockMoves.id, `${id}-move`)),
    ],
    [
      'write off for an output',
      id =>
        db.insert(writeoffs).values({
          ...stamp(deps),
          output_id: `${id}-output`,
          material_id: 'cable',
          qty: 1,
          cost: 0,
        }),
    ],
    [
      'change a recognition job',
      id =>
        db
          .update(llmJobs)
          .set({context_json: null})
          .where(eq(llmJobs.id, `${id}-job`)),
    ],
  ];

  it.each(changes)('refuses to %s, until it is returned', (_, change) => {
    // The free twin goes first to show that the statement is valid in itself, so that the refusal
    // after it can only come from the marker.
    expect(() => change(free).run()).not.toThrow();
    expect(() => change(locked).run()).toThrow(
      'Объект перенесён в бригаду. Сначала выполните возврат объекта.',
    );
    // The marker stays and only its phase changes, which is enough to lift the refusal.
    db.update(razuTransferMarkers).set({phase: 'rolled_back'}).run();
    expect(() => change(locked).run()).not.toThrow();
  });

  // The marker is active here as well, and a wrongly refused statement throws and so fails the
  // test without any expect.
  it('leaves the warehouse, dictionaries and jobs without an object alone', () => {
    db.insert(stockMoves)
      .values({...stamp(deps), ...move, from_object_id: free})
      .run();
    db.update(materials).set({name: 'Провод'}).run();
    // SQLite's JSON functions raise an error on malformed text, so a trigger that reads the
    // context unchecked would break on the second value.
    for (const context_json of [null, 'не JSON', '{}', '[]']) {
      db.insert(llmJobs)
        .values({...stamp(deps), kind: 'receipt', context_json})
        .run();
    }
  });
});
