/*
 * Works out, for the owner of a space, what its crews may still earn, have earned, were paid and
 * are owed. entriesOf gathers the amounts from requests, accepted reports and active payouts;
 * addedUp then sums them for each crew and object, and again for the crew as a whole. The figures
 * are derived from the store on request and written nowhere.
 */
import {z} from 'zod';
import type {Settlement} from '#/server/formats/team/crew-reports';
import {AnyUuid} from '#/server/formats/team/values';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {readQuery} from '../frame/incoming';
import type {Store} from '../frame/store';
import {ownSpace} from '../team/spaces';
import {accountSum} from './amounts';
import type {Crew} from './crew';
import {crewsWith, isLive} from './crew';
import {OwnerBooks} from './owner-books';
import {selectPayouts} from './payouts';
import {figuresOf, groupOf} from './report-views';
import {selectReports} from './reports';
import {selectRequests} from './requests';

/** A sum that counts in one figure of a crew's account for one object. */
interface Entry {
  object_id: string;
  figure: 'potential' | 'accepted' | 'payouts';
  amount: number;
}

export const settlement: Family = {
  routes: [
    route('GET /razu/spaces/:space/settlement', {
      access: 'account',
      read: incoming => readQuery(incoming, z.object({object: AnyUuid.optional()})),
      answer: (call, {object}) =>
        settlementOf(call.store, ownSpace(call, call.params.space).id, object),
    }),
  ],
};

function settlementOf(store: Store, space: string, object?: string): Settlement {
  const books = new OwnerBooks(store, space);
  const isWanted = (id: string) => object === undefined || id === object;
  const result: Settlement = {rows: [], members: [], payouts_enabled: true};
  for (const crew of crewsWith(store, 'space_id', space)) {
    const who = {member_id: crew.id, brigade: crew.name};
    const entries = entriesOf(store, crew).filter(entry => isWanted(entry.object_id));
    // Also with zeros: the owner's phone takes the objects of an advance from these rows.
    const present = isLive(crew)
      ? crew.objects.filter(id => isWanted(id) && !books.find('objects', id)?.deleted)
      : [];
    // Joins the present objects with those that have sums, so money for a deleted object, or of a
    // crew that is no longer live, keeps its row. The set prevents double rows.
    const objects = new Set([...present, ...entries.map(entry => entry.object_id)]);
    for (const object_id of objects) {
      const object_name = books.find('objects', object_id)?.name ?? null;
      const figures = addedUp(entries.filter(entry => entry.object_id === object_id));
      result.rows.push({...who, object_id, object_name, ...figures});
    }
    // A crew without rows is left out. When one object is asked for, these totals cover that
    // object alone.
    if (objects.size > 0) result.members.push({...who, ...addedUp(entries)});
  }
  return result;
}

function entriesOf(store: Store, {id}: Crew): Entry[] {
  // IS NOT 1 also keeps requests where the flag is missing. Those in an accepted report stay out,
  // because the report brings their sum and they would count twice.
  const unbilled = selectRequests(
    store,
    `member_id = ? AND request ->> 'in_accepted_report' IS NOT 1`,
    id,
  );
  const reports = selectReports(store, `member_id = ? AND status = 'accepted'`, id);
  const paid = selectPayouts(store, `member_id = ? AND payout ->> 'status' = 'active'`, id);
  // A zero makes no entry, so it can't bring up a row for an object that the crew no longer has.
  const entry = (figure: Entry['figure'], {object_id}: {object_id: string}, amount: number) =>
    amount === 0 ? [] : [{object_id, figure, amount}];
  return [
    ...unbilled.flatMap(request => {
      const {counted, total} = groupOf(store, request);
      return entry('potential', request, counted ? total : 0);
    }),
    ...reports.flatMap(report => entry('accepted', report, figuresOf(store, report).total)),
    ...paid.flatMap(payout => entry('payouts', payout, payout.amount)),
  ];
}

/**
 * Potential stays outside the debt. With 1023_00 accepted and 1500_00 paid, the debt is -477_00:
 * the crew has been paid ahead.
 */
function addedUp(entries: readonly Entry[]) {
  const sum = (wanted: Entry['figure']) =>
    accountSum(entries.filter(({figure}) => figure === wanted).map(({amount}) => amount));
  const [accepted, payouts] = [sum('accepted'), sum('payouts')];
  return {potential: sum('potential'), accepted, payouts, debt: accepted - payouts};
}
