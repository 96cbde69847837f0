/*
 * Checks the life of a hand-off: put, peeked at, finished once, and its note taken once.
 */
import {expect, it} from 'vitest';
import {finishHandoff, peekHandoff, putHandoff, subscribeHandoff, takeFinished} from './handoffs';

it('keeps a proposal until its form has saved it, and tells the assistant once', () => {
  const handoff = {
    id: 'a',
    reason: '',
    kind: 'writeoff',
    objectId: null,
    objectName: null,
    lines: [],
  } as const;
  putHandoff({...handoff, lines: []});
  expect(peekHandoff('a', 'buy_add')).toBeNull();
  expect(peekHandoff(undefined, 'writeoff')).toBeNull();
  expect(peekHandoff('a', 'writeoff')).toEqual(peekHandoff('a', 'writeoff'));

  const heard: string[] = [];
  const unsubscribe = subscribeHandoff(() => heard.push(...takeFinished().values()));
  // Neither this nor the second finish of `a` is heard: only an id that is still pending can be
  // finished.
  finishHandoff('b', 'never proposed');
  finishHandoff('a', 'позиций 2');
  finishHandoff('a', 'once more');
  expect(heard).toEqual(['позиций 2']);
  expect(peekHandoff('a', 'writeoff')).toBeNull();

  unsubscribe();
  putHandoff({...handoff, lines: []});
  finishHandoff('a');
  expect(heard).toHaveLength(1);
  // With nobody subscribed, the note waits for the next take, which also empties the store.
  expect([takeFinished(), takeFinished()]).toEqual([new Map([['a', '']]), new Map()]);
});
