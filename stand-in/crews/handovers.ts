/*
 * Serves the routes by which material moves between an owner and a crew: gives, returns and
 * take-backs. A give starts as sent, and the member receives or disputes it or the owner cancels
 * it. A member's return also starts as sent and waits for the owner to accept or reject it, while
 * a take-back is accepted at once. Phones may repeat a call, so a known id or a state already
 * reached gives back the stored handover unchanged. Returns and take-backs are measured against
 * the balance that givenRows derives.
 */
import {z} from 'zod';
import {qtyWithUnit, roundQty} from '#/domain';
import {MAX_QTY, TOO_MUCH} from '#/ledger/limits';
import {NOT_RECEIVED} from '#/server/client/team/handover-calls';
import type {HandoverKind, HandoverLine} from '#/server/formats/team/handovers';
import {HANDOVER_LINES_MAX} from '#/server/formats/team/handovers';
import {AnyUuid} from '#/server/formats/team/values';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {checked, readQuery} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Store} from '../frame/store';
import {ownSpace} from '../team/spaces';
import type {Crew} from './crew';
import {crewsWith, isLive, membership, ownCrew, visibleObject} from './crew';
import type {CrewHandover} from './handovers-stored';
import {
  addHandover,
  changeHandover,
  findHandover,
  givenRows,
  HANDOVER_TABLES,
  handoversOfMember,
  handoversOfSpace,
  memberView,
  ownerView,
  waitingReturns,
} from './handovers-stored';
import {createdByMember, Identified, idTaken, isSentByCaller} from './repeats';
import {LongPaging, Remark} from './request-inputs';

type AccountCall = Call<'account'>;

/** Waiting at a time: an owner's phone reads the last five hundred handovers of all crews. */
const MOST_RETURNS = 100;

/**
 * The upper limit is tested before the rounding. Zero and negative quantities fail at the minimum,
 * so a line cannot turn a return into a give.
 */
const Qty = z
  .number()
  .min(0.001)
  .refine(qty => qty <= MAX_QTY, TOO_MUCH)
  .transform(roundQty);

const Line = z.object({material_id: AnyUuid, qty: Qty});

/**
 * A give brings its own name and unit. The lines of a return carry neither, since heldLines copies
 * them from the give.
 */
const GiveLine = Line.extend({
  name: z.string().max(200),
  unit: z.string().max(20),
  part: z.enum(['own', 'customer']),
});

const Head = z.object({id: AnyUuid, object_id: AnyUuid, note: Remark});

const Give = Head.extend({
  member_id: AnyUuid,
  source_object_id: AnyUuid.nullable(),
  lines: z.array(GiveLine).min(1).max(HANDOVER_LINES_MAX),
});

const Return = Head.extend({lines: z.array(Line).min(1).max(HANDOVER_LINES_MAX)});

/** Covers whatever the crew holds, so it may be longer than a return. */
const TakeBack = Head.extend({lines: z.array(Line).min(1)});

const Reason = z.object({reason: Remark});

export const handovers: Family = {
  tables: HANDOVER_TABLES,
  routes: [
    route('GET /razu/spaces/:space/handovers', {
      access: 'account',
      read: incoming => readQuery(incoming, LongPaging),
      answer(call, page) {
        const {id} = ownSpace(call, call.params.space);
        // Revoked crews are included, so their old handovers keep the crew's name.
        const crews = crewsWith(call.store, 'space_id', id);
        const rows = handoversOfSpace(call.store, id, page);
        return {enabled: true, handovers: rows.map(row => ownerView(row, crews))};
      },
    }),
    route('POST /razu/spaces/:space/handovers', {
      access: 'account',
      json: Identified,
      // Identified is the first check, and the full schema runs only when the id is new. A repeat
      // is therefore answered by its id alone, whatever else its body holds.
      answer: (call, body) =>
        toOwner(call, repeatOf(call, body.id, 'give') ?? give(call, checked(Give, body))),
    }),
    route('POST /razu/spaces/:space/handovers/:handover/cancel', {
      access: 'account',
      json: Reason,
      answer(call, {reason}) {
        const known = ownHandover(call);
        if (known) return toOwner(call, cancel(call, known, reason));
        // Its post may still be on the way, and the phone reverses its books now.
        const ids = [call.params.space!, checked(AnyUuid, call.params.handover)];
        // give() looks this row up, so a give that arrives after its cancellation gets a 409 and
        // is not recorded. ownHandover has already resolved the space for this caller, and a
        // repeated cancellation adds no second row. The refusal is returned here, not thrown.
        call.store.run('INSERT OR IGNORE INTO crew_cancelled_gives VALUES (?, ?)', ...ids);
        return unknownHandover();
      },
    }),
    route('POST /razu/spaces/:space/handovers/:handover/accept', {
      access: 'account',
      answer: call => toOwner(call, decide(call, 'accepted', null)),
    }),
    route('POST /razu/spaces/:space/handovers/:handover/reject', {
      access: 'account',
      json: Reason,
      answer: (call, {reason}) => toOwner(call, decide(call, 'rejected', reason ?? NOT_RECEIVED)),
    }),
    route('POST /razu/spaces/:space/members/:member/take-back', {
      access: 'account',
      json: Identified,
      answer: (call, body) =>
        toOwner(call, repeatOf(call, body.id, 'return') ?? takeBack(call, checked(TakeBack, body))),
    }),
    route('GET /razu/spaces/:space/members/:member/given', {
      access: 'account',
      read: incoming => readQuery(incoming, z.object({object: AnyUuid.optional()})),
      // Works for a revoked crew too, so the owner can see what is left to take back. Without
      // `object` the rows of all objects are returned.
      answer: (call, {object}) => ({
        enabled: true,
        rows: givenRows(call.store, ownCrew(call)).filter(
          row => !object || row.object_id === object,
        ),
      }),
    }),
    route('GET /razu/shared/handovers', {
      access: 'account',
      read: incoming => readQuery(incoming, LongPaging),
      answer: (call, page) => ({
        enabled: true,
        handovers: handoversOfMember(call, page).map(memberView),
      }),
    }),
    route('POST /razu/shared/spaces/:space/handovers', {
      access: 'account',
      json: Identified,
      answer(call, body) {
        const known = findHandover(call.store, body.id);
        // Passed as a function, so that the full check of the body and the balance wait until a
        // new return is really to be made.
        const create = (crew: Crew) => giveBack(call, crew, checked(Return, body));
        const handover = createdByMember(call, known, create);
        // A take-back by the owner is stored under the same account and kind. Without this check
        // its id could bring it back to the member as if he had made it.
        if (handover.made_by !== 'member') throw idTaken();
        return memberView(handover);
      },
    }),
    route('POST /razu/shared/spaces/:space/handovers/:handover/receive', {
      access: 'account',
      answer: call => memberView(receive(call)),
    }),
    route('POST /razu/shared/spaces/:space/handovers/:handover/dispute', {
      access: 'account',
      json: z.object({note: Remark}),
      answer: (call, {note}) => memberView(dispute(call, note ?? NOT_RECEIVED)),
    }),
  ],
};

/**
 * Builds the refusal without throwing it, because the cancel route returns it while standingGive
 * throws it.
 */
function unknownHandover(): Refusal {
  return new Refusal(404, 'Передача не найдена');
}

function toOwner({store}: AccountCall, handover: CrewHandover) {
  return ownerView(handover, crewsWith(store, 'id', handover.member_id));
}

/** What the owner has made under this id before, whatever has become of the crew since. */
function repeatOf(call: AccountCall, id: string, kind: HandoverKind): CrewHandover | undefined {
  const space = ownSpace(call, call.params.space);
  const known = findHandover(call.store, id);
  if (!known) return undefined;
  // All three must match. An id used by a member's return, for instance, cannot be answered as the
  // owner's take-back, though both are of kind 'return'.
  if (known.space_id !== space.id || known.made_by !== 'owner' || known.kind !== kind) {
    throw idTaken();
  }
  return known;
}

function ownHandover(call: AccountCall): CrewHandover | undefined {
  const space = ownSpace(call, call.params.space);
  const known = findHandover(call.store, call.params.handover!);
  // A handover of another space looks the same to the caller as one that does not exist.
  return known?.space_id === space.id ? known : undefined;
}

function give(call: AccountCall, {member_id, ...content}: z.infer<typeof Give>): CrewHandover {
  const {id, object_id, source_object_id} = content;
  // Taken from the path as it is: repeatOf must have run before, as it does in the route, because
  // that is where the space is checked to be the caller's.
  const space = call.params.space!;
  const cancelled = 'SELECT 1 FROM crew_cancelled_gives WHERE space_id = ? AND give_id = ?';
  // Comes before the checks of the crew, so a give cancelled ahead of its arrival is reported as
  // cancelled even if the crew has been revoked meanwhile.
  if (call.store.get(cancelled, space, id)) throw new Refusal(409, 'Эта передача уже отменена');
  const crew = crewsWith(call.store, 'space_id', space).find(crew => crew.id === member_id);
  if (!crew) throw new Refusal(404, 'Бригада не найдена');
  if (!isLive(crew)) throw new Refusal(409, 'Доступ бригады отозван - отмените передачу');
  if (!crew.objects.includes(object_id)) {
    throw new Refusal(409, 'Этот объект бригаде не открыт - отмените передачу');
  }
  // The source is either null or the very object that the crew works on.
  if (source_object_id && source_object_id !== object_id) {
    throw new Refusal(422, 'Передать можно со склада или с самого объекта бригады');
  }
  return addHandover(call, crew, {...content, kind: 'give', made_by: 'owner'});
}

function cancel(call: AccountCall, known: CrewHandover, reason: string | null): CrewHandover {
  if (known.kind !== 'give') throw new Refusal(409, 'Возврат можно только принять или отклонить');
  // A second cancellation keeps the first reason and time. A disputed give is still 'sent', so it
  // passes both checks and can be cancelled.
  if (known.status === 'cancelled') return known;
  if (known.status === 'received') throw new Refusal(409, 'Бригада уже получила материал');
  const decision = {status: 'cancelled', reject_reason: reason, decided_at: call.clock.now()};
  return changeHandover(call, known, decision);
}

function decide(call: AccountCall, status: 'accepted' | 'rejected', reason: string | null) {
  const known = ownHandover(call);
  if (known?.kind !== 'return') throw new Refusal(404, 'Возврат не найден');
  // The same decision again changes nothing, not even the reason. The opposite one falls through
  // to the 409: once accepted, a return cannot be rejected.
  if (known.status === status) return known;
  if (known.status !== 'sent') {
    throw new Refusal(409, `Возврат уже ${known.status === 'accepted' ? 'принят' : 'отклонён'}`);
  }
  return changeHandover(call, known, {status, reject_reason: reason, decided_at: call.clock.now()});
}

function takeBack(call: AccountCall, content: z.infer<typeof TakeBack>): CrewHandover {
  const crew = ownCrew(call);
  const lines = heldLines(call.store, crew, content);
  const accepted = {status: 'accepted', decided_at: call.clock.now()};
  // The order of the spreads matters: 'accepted' replaces the 'sent' that addHandover starts with,
  // and the named `lines` replace the bare ones in the content. The crew has no say in a
  // take-back, and a revoked crew can be settled with in this way.
  return addHandover(call, crew, {
    ...content,
    ...accepted,
    lines,
    kind: 'return',
    made_by: 'owner',
  });
}

function giveBack(call: AccountCall, crew: Crew, content: z.infer<typeof Return>): CrewHandover {
  // Called just for its refusal: the object must be open to the crew now, which a take-back does
  // not ask for.
  visibleObject(call.store, crew, content.object_id);
  // Counted before the new one is added: with 99 waiting the hundredth is accepted, with 100 the
  // next is refused.
  if (waitingReturns(call.store, crew) >= MOST_RETURNS) {
    throw new Refusal(409, {
      code: 'too_many_waiting',
      message: `Заказчик ещё не рассмотрел ${MOST_RETURNS} ваших возвратов - новые он пока не получит`,
    });
  }
  const lines = heldLines(call.store, crew, content);
  return addHandover(call, crew, {...content, lines, kind: 'return', made_by: 'member'});
}

/** The lines under the names of their gives; refuses more than the crew holds. */
function heldLines(
  store: Store,
  crew: Crew,
  {object_id, lines}: z.infer<typeof Return>,
): HandoverLine[] {
  // The rows are built anew for this call, so their balances can be lowered line by line below
  // without touching anything stored. Of 40 held, a line of 25 leaves 15, and a further line of 20
  // for the same material is refused.
  const rows = givenRows(store, crew).filter(row => row.object_id === object_id);
  return lines.map(({material_id, qty}) => {
    const row = rows.find(row => row.material_id === material_id);
    if (!row) throw new Refusal(409, 'Этот материал бригаде на объект не передавали');
    const {name, unit, balance} = row;
    if (qty > balance) {
      // A balance below zero is reported as 0 left.
      const left = qtyWithUnit(Math.max(0, balance), unit);
      throw new Refusal(409, `«${name}»: у бригады осталось только ${left}`);
    }
    // A further line may name the same material.
    row.balance = roundQty(balance - qty);
    return {material_id, name, unit, qty};
  });
}

/** The give that a member's path names, unless the owner has cancelled it. */
function standingGive(call: AccountCall): CrewHandover {
  // Must stay first: a member without a live membership gets a 403 before anything about the give
  // is looked up.
  membership(call);
  const known = findHandover(call.store, call.params.handover!);
  // An unknown id, a return and a give that is not this caller's all end in the same 404.
  if (known?.kind !== 'give' || !isSentByCaller(call, known)) throw unknownHandover();
  if (known.status === 'cancelled') throw new Refusal(409, 'Заказчик отменил эту передачу');
  return known;
}

function receive(call: AccountCall): CrewHandover {
  const known = standingGive(call);
  if (known.status === 'received') return known;
  // What he had reported missing has turned up.
  const receipt = {status: 'received', received_at: call.clock.now(), member_note: null};
  // A disputed give can still be received. The note is cleared, but disputed_at is left as it was,
  // so the owner's view still shows that there was a dispute.
  return changeHandover(call, known, receipt);
}

function dispute(call: AccountCall, member_note: string): CrewHandover {
  const known = standingGive(call);
  if (known.status === 'received') throw new Refusal(409, 'Передача уже получена');
  // The status stays 'sent' after a dispute, so the note is what shows a repeat. Another text
  // counts as a change and raises the revision and the time of the dispute.
  if (known.member_note === member_note) return known;
  return changeHandover(call, known, {member_note, disputed_at: call.clock.now()});
}
