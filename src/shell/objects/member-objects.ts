/*
 * Joins the objects shared with a member to his drafts, giving each object its number of unsent
 * ones and counting the drafts that match no object.
 */
import type {Database} from '#/db/database';
import {memberLocalObjects} from '#/ledger/crews/links';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObjects} from '#/team/member/mirror/member-objects';

export interface MemberObjectList {
  objects: (MemberObject & {unsent: number})[];
  /** Records for objects that the member no longer has. */
  orphans: number;
}

/** Empty while the crews' objects stand among the member's own. */
export function readMemberObjects(db: Database): MemberObjectList {
  if (memberLocalObjects(db)) return {objects: [], orphans: 0};
  const drafts = listDrafts(db);
  // Starts from all drafts and takes off those matched: of 3 drafts with 2 on a listed object, 1
  // is left.
  let orphans = drafts.length;
  const objects = memberObjects(db).map(object => {
    const own = drafts.filter(
      ({space, object_id}) => space === object.space && object_id === object.object_id,
    );
    // Drafts of any status are taken off here, though only those with status 'draft' count as
    // unsent.
    orphans -= own.length;
    return {...object, unsent: own.filter(({status}) => status === 'draft').length};
  });
  return {objects, orphans};
}
