/*
 * Finds the crew's object that bears the name of one of the member's own, counts what he entered
 * today into his own, and words the question put before such records are moved.
 */
import type {Database} from '#/db/database';

import {readBrigadeMap} from '#/ledger/crews/brigade-map';
import {memberLocalObjects} from '#/ledger/crews/links';
import type {BuildingObject} from '#/ledger/objects/objects';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import type {MoveEntry} from '#/team/member/routing/move';
import {describeMovePlan, todayPersonalOutputs} from '#/team/member/routing/move';
import {sameNameTeamObject} from '#/team/member/routing/targets';

/** A crew's object of the same name as one of the member's own. */
export interface Twin {
  object: MemberObject;
  /** The outputs of today that went into his own. */
  today: number;
}

export function readTwin(
  db: Database,
  {id, name}: Pick<BuildingObject, 'id' | 'name'>,
  today: string,
): Twin | null {
  // An object that has crews of its own in the brigade map gets no twin; an empty list counts as
  // none.
  if (memberLocalObjects(db) || readBrigadeMap(db).get(id)?.length) return null;
  const object = sameNameTeamObject(db, name);
  return object && {object, today: todayPersonalOutputs(db, id, today).length};
}

/**
 * One entry that isn't blocked is enough to allow the move. With an empty or wholly blocked plan
 * the text leaves out what would become of the moved records.
 */
export function moveQuestion(plan: readonly MoveEntry[]): {text: string; canMove: boolean} {
  const canMove = plan.some(entry => !entry.blocked);
  const text = describeMovePlan(plan);
  const outcome = 'Перенесённые записи уйдут владельцу на проверку, из вашего учёта - в корзину.';
  return {text: canMove ? `${text}\n\n${outcome}` : text, canMove};
}
