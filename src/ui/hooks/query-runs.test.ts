/*
 * Checks when a screen's query is read again: on return to the screen, for changed inputs, after
 * writes by others and on request. Clock, write counter and scheduler are plain variables that the
 * tests move by hand, so nothing waits for real time. A reading that happens at once shows in
 * `stored` right after the call, a postponed one only after `settle`. The table at the end covers
 * `sameData`, which compares answers by content.
 */
import {beforeEach, describe, expect, it} from 'vitest';
import {noteTables} from '#/db/noted-tables';
import {QueryRuns, sameData} from './query-runs';

describe('QueryRuns', () => {
  let stored: string[];
  let pending: (() => void)[];
  // Stands for the running count of written rows; raising it is how a test makes a write.
  let written: number;
  let writesWhileReading: number;
  let now: number;
  let delays: (number | undefined)[];

  /** A screen that has just opened and read `name`, which takes ten milliseconds. */
  function screen(name: string, dependencies: unknown[] = [], patient = false) {
    const runs = new QueryRuns(
      () => {
        // Notes the table that the query reads, so that a write to another one, as `objects`
        // further down, is no reason to run it.
        noteTables(['materials']);
        written += writesWhileReading;
        now += 10;
        return name;
      },
      dependencies,
      {
        store: value => stored.push(value),
        fail: error => stored.push(String(error)),
        // Keeps the run instead of starting a timer, and notes the delay asked for. The function
        // returned takes the run out again, so a cancelled one is not found by `settle`.
        whenSettled: (run, delay) => {
          pending.push(run);
          delays.push(delay);
          return () => {
            pending = pending.filter(waiting => waiting !== run);
          };
        },
        writtenRows: () => written,
        now: () => now,
      },
      patient,
    );
    // The opening read leaves `stored` empty, so what the tests find there comes from later
    // readings. A patient query skips it and has read nothing yet.
    if (!patient) runs.read();
    return runs;
  }
  function settle() {
    // Empties the list before running anything, so a run scheduled meanwhile waits for the next
    // `settle`.
    for (const run of pending.splice(0)) run();
  }

  beforeEach(() => {
    stored = [];
    pending = [];
    written = 7;
    writesWhileReading = 0;
    now = 0;
    delays = [];
  });

  it('reads again on each return to the screen, not on its opening', () => {
    const runs = screen('склад');
    runs.focus();
    settle();
    expect(stored).toEqual([]);

    runs.blur();
    runs.focus();
    // With nothing written since, the return only schedules the reading.
    expect(stored).toEqual([]);
    settle();
    expect(stored).toEqual(['склад']);
  });

  it('lets a patient query wait for the screen, on its opening and after a write', () => {
    const runs = screen('склад', [], true);
    // The first pass is the opening, the second a return after a write. Even then a patient query
    // isn't read within `focus`, unlike the ordinary one in the next test.
    for (const before of [[], ['склад']]) {
      runs.focus();
      expect(stored).toEqual(before);
      settle();
      expect(stored).toEqual([...before, 'склад']);
      runs.blur();
      written++;
    }
  });

  it.each([
    ['out of sight', ['blur', 'write']],
    ['before it was left', ['write', 'blur']],
  ])('reads at once on the return after a write made %s, and only on that one', (_, steps) => {
    const runs = screen('склад');
    runs.focus();
    for (const step of steps) {
      if (step === 'write') written++;
      else runs.blur();
    }
    runs.focus();
    expect(stored).toEqual(['склад']);
    // The reading took place within `focus`, and no second one may be left waiting behind it.
    expect(pending).toEqual([]);

    runs.blur();
    runs.focus();
    expect(stored).toEqual(['склад']);
    // The write has been caught up with, so this return is an ordinary one: its reading is
    // postponed.
    expect(pending).toHaveLength(1);
  });

  // Without a write the query fails in `settle`, with one already in `focus`. Either way the error
  // has to reach `fail` and not the caller.
  it.each([0, 1])('hands the screen the failure of a return after %i writes', writes => {
    const runs = screen('май', [5]);
    runs.update(() => {
      throw new Error('disk');
    }, [6]);
    written += writes;
    runs.focus();
    settle();
    expect(stored).toEqual(['Error: disk']);
  });

  it('reads once for inputs that change in quick succession, with the last of them', () => {
    const runs = screen('май', [5]);
    runs.focus();
    runs.update(() => 'июнь', [6]);
    runs.update(() => 'июль', [7]);
    // The inputs equal the last ones, so this newer query neither schedules a reading nor takes
    // the place of the one that is waiting.
    runs.update(() => 'unchanged inputs', [7]);
    settle();
    expect(stored).toEqual(['июль']);
  });

  it('leaves a hidden screen alone and catches up when it shows', () => {
    const runs = screen('май', [5]);
    runs.focus();
    runs.update(() => 'июнь', [6]);
    runs.blur();
    runs.update(() => 'июль', [7]);
    settle();
    // The reading scheduled for June must not run once the screen is hidden, and the change to
    // July schedules none.
    expect(stored).toEqual([]);
    runs.focus();
    settle();
    expect(stored).toEqual(['июль']);
  });

  it('catches up on the first focus when the inputs changed before it', () => {
    const runs = screen('май', [5]);
    runs.update(() => 'июнь', [6]);
    runs.focus();
    settle();
    expect(stored).toEqual(['июнь']);
  });

  it('reads for changed inputs, though it hears then of a write that it has read already', () => {
    const runs = screen('май', [5]);
    runs.focus();
    runs.update(() => 'июнь', [6]);
    // `written` has not risen, so the news alone is no reason to read; it must not cancel the
    // reading that the new inputs wait for.
    runs.follow(new Set(['materials']), 'now');
    settle();
    expect(stored).toEqual(['июнь']);
  });

  it('reads again when a screen that was prepared out of sight first shows', () => {
    const runs = screen('склад');
    // Neither the inputs nor the write count change here, so this call alone makes the first focus
    // read again.
    runs.preparedOutOfSight();
    runs.focus();
    settle();
    expect(stored).toEqual(['склад']);
  });

  it('reads again at once where something was written between its first reading and the focus', () => {
    const runs = screen('склад');
    written++;
    runs.focus();
    // No `settle` comes before this: the raised count makes the first focus read directly.
    expect(stored).toEqual(['склад']);
  });

  describe('what others write', () => {
    const MATERIALS = new Set(['materials']);
    let runs: QueryRuns<string>;
    beforeEach(() => {
      runs = screen('склад');
      runs.focus();
      written++;
    });

    it('is read once, after a rest of ten times what a reading takes', () => {
      now += 60;
      runs.follow(MATERIALS, 'settled');
      runs.follow(MATERIALS, 'settled');
      // The opening read took 10 and ended 60 ago, so of the rest of 10 × 10 = 100 there remain
      // 40. The single entry also shows that two writes share one wait and that the first focus
      // scheduled nothing.
      expect(delays).toEqual([40]);
      settle();
      runs.follow(MATERIALS, 'settled');
      settle();
      expect(stored).toEqual(['склад']);
    });

    it('is read soon when the script wrote it, once for a burst of writes, and now after a press', () => {
      // Lets the full rest pass, so that the first write is read at once. No time passes before
      // the second, which therefore has to wait.
      now += 100;
      runs.follow(MATERIALS, 'soon');
      expect(stored).toEqual(['склад']);
      written++;
      runs.follow(MATERIALS, 'soon');
      expect(stored).toEqual(['склад']);
      expect(delays).toEqual([250]);
      runs.follow(MATERIALS, 'now');
      expect(stored).toEqual(['склад', 'склад']);
      // The reading done for `now` also covers the postponed one, so nothing more may come of it.
      settle();
      expect(stored).toEqual(['склад', 'склад']);
    });

    it.each<[string, () => void]>([
      ['in tables that it does not read', () => runs.follow(new Set(['objects']), 'settled')],
      ['before it has read again anyway', () => (runs.reload(), runs.follow(MATERIALS, 'settled'))],
      [
        'before a reload that came sooner',
        () => (runs.follow(MATERIALS, 'settled'), runs.reload()),
      ],
      ['while another screen is in front', () => (runs.blur(), runs.follow(MATERIALS, 'settled'))],
      ['right before the screen is left', () => (runs.follow(MATERIALS, 'settled'), runs.blur())],
    ])('is no reason to read %s', (_, write) => {
      write();
      // Counted after the step, since the rows with a reload store one answer by themselves; only
      // what `settle` adds would be wrong.
      const before = stored.length;
      settle();
      expect(stored).toHaveLength(before);
    });
  });

  it('a query that writes is no reason for itself to run again', () => {
    // Set before the screen opens, so the opening read itself raises the count from 7 to 8.
    // Neither the focus nor the news of the table may take that for a write by others.
    writesWhileReading = 1;
    const runs = screen('склад');
    runs.focus();
    runs.follow(new Set(['materials']), 'settled');
    settle();
    expect(stored).toEqual([]);
  });

  it('reloads at once', () => {
    screen('склад').reload();
    expect(stored).toEqual(['склад']);
  });
});

it.each([
  [[{id: 1, name: 'Щит'}], [{id: 1, name: 'Щит'}], true],
  [{a: null, b: undefined}, {a: null, b: undefined}, true],
  [[{id: 1}], [{id: 2}], false],
  [[1, 2], [1], false],
  [{a: undefined}, {b: undefined}, false],
  [[], {}, false],
  [new Map([['дом', {id: 1}]]), new Map([['дом', {id: 1}]]), true],
  [new Map([['дом', {id: 1}]]), new Map([['дом', {id: 2}]]), false],
  [new Set([1]), new Set([2]), false],
])('compares answers %#', (a, b, same) => {
  // Equal content is enough, also inside maps, but the names of fields count even where the values
  // are undefined, and an empty list is not an empty record.
  expect(sameData(a, b)).toBe(same);
});
