import {expect, it} from 'vitest';
import {fixedDeps, memoryDb} from '../../../tests/support';
import {answered, askAbout, wasTaken} from './taken-shares';

it('remembers the last fifty shares that the user has dealt with', () => {
  const db = memoryDb();
  const deps = fixedDeps();
  const ids = Array.from({length: 52}, (_, index) => `share ${index}`);
  for (const id of ids) {
    askAbout(db, id, deps);
    expect(wasTaken(db, id)).toBe(false);
  }
  // Asked about once more by an app that had ended before the answer.
  askAbout(db, 'share 1', deps);
  answered(db, deps);
  expect(ids.filter(id => !wasTaken(db, id))).toEqual(['share 0', 'share 2']);
});
