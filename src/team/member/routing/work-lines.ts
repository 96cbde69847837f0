/*
 * Matches works that were dictated or recorded personally with a crew's price list. Both entry
 * points only differ in how they look a work up; a shared step then splits the items into lines
 * with a reference and leftovers without one. The leftovers are not lost: the note functions write
 * them out for the owner to read, after any text that leads the note.
 */
import {DomainError} from '#/db/domain-error';
import {qtyWithUnit, zoneKey} from '#/domain';
import type {VoiceOutputResult} from '#/ledger/jobs/voice-output-result';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {summed} from '#/team/member/drafts/request-lines';
import type {MemberObject} from '#/team/member/mirror/member-objects';

export const NOTE_MAX = TEXT_MAX.note;

export type CrewWork = SharedObjectView['works'][number];
type Priced = Pick<MemberObject, 'view'>;

/** A work of the owner's price list with its volume. */
export interface DraftLine {
  ref: string;
  /**
   * Cut to the length that the request format allows; the reference, not the label, identifies the
   * work.
   */
  label: string;
  qty: number;
}

/** What found no work in that list; the owner reads it in the note. */
export interface UnmatchedItem {
  said: string;
  qty: number;
  unit: string;
}

interface MatchedWork {
  lines: DraftLine[];
  unmatched: UnmatchedItem[];
  /**
   * Empty for personal records, as nothing was dictated.
   */
  transcript: string;
}

export interface PersonalItem {
  name: string;
  unit: string;
  qty: number;
}

/**
 * No object, or one without a view, counts as an empty price list, so every item ends up
 * unmatched.
 */
export const worksOf = (object: Priced | null): CrewWork[] => object?.view?.works ?? [];

export const workLabel = ({name, unit}: CrewWork) => `${name} (${unit})`;

export function workLine(work: CrewWork, qty: number): DraftLine {
  return {ref: work.id, label: workLabel(work).slice(0, TEXT_MAX.label), qty};
}

/** One line a work, in the place and under the label of its first. */
export const mergeLines = (lines: readonly DraftLine[]) => summed(lines, ({ref}) => ref);

function sortOut(items: readonly (UnmatchedItem & {work: CrewWork | undefined})[]) {
  const lines: DraftLine[] = [];
  const unmatched: UnmatchedItem[] = [];
  for (const {work, ...item} of items) {
    // A known work without a positive quantity is also left to the note, so it isn't dropped
    // silently. Merging comes afterwards: 2 and 3 of one work become a single line of 5.
    if (work && item.qty > 0) lines.push(workLine(work, item.qty));
    else unmatched.push(item);
  }
  return {lines: mergeLines(lines), unmatched};
}

export function voiceToMemberDraft(
  object: Priced,
  {items, transcript}: Pick<VoiceOutputResult, 'items' | 'transcript'>,
): MatchedWork {
  // The key type admits null so that an item the recognition matched to nothing can be looked up
  // too; it finds no work.
  const works = new Map<string | null, CrewWork>(worksOf(object).map(work => [work.id, work]));
  const heard = items.map(({work_name, work_match, qty, unit}) => ({
    said: work_name,
    qty,
    unit,
    work: works.get(work_match),
  }));
  return {...sortOut(heard), transcript};
}

export function personalToMemberLines(object: Priced, items: readonly PersonalItem[]): MatchedWork {
  // The name is compared in its normalised form but the unit exactly: cable in metres matches
  // despite other spacing, while sockets recorded in metres don't match sockets by the piece.
  const keyOf = ({name, unit}: {name: string; unit: string}) => `${zoneKey(name)}|${unit}`;
  // If two works share a key, the later one in the price list wins.
  const works = new Map(worksOf(object).map(work => [keyOf(work), work]));
  const recorded = items.map(item => ({
    said: item.name,
    qty: item.qty,
    unit: item.unit,
    work: works.get(keyOf(item)),
  }));
  return {...sortOut(recorded), transcript: ''};
}

/**
 * Joins the parts with a full stop and a space, skipping blank ones. It doesn't check the length:
 * the move turns an overlong note into a reason to stay, and unmatchedNote throws.
 */
export function fullNote(
  unmatched: readonly UnmatchedItem[],
  ...leading: (string | null | undefined)[]
): string {
  // A quantity of 0 is left out, so the owner reads just the name and not a volume of nothing.
  const items = unmatched.map(({said, qty, unit}) =>
    qty === 0 ? said : `${said} ${qtyWithUnit(qty, unit)}`,
  );
  const missing = items.length > 0 && `Не нашлось в прайсе: ${items.join('; ')}`;
  return [...leading.map(text => text?.trim()), missing].filter(Boolean).join('. ');
}

export function unmatchedNote(unmatched: readonly UnmatchedItem[], own = ''): string {
  const note = fullNote(unmatched, own);
  // The limit applies to the whole text, so the message gives the total length and not that of the
  // member's own words.
  if (note.length > NOTE_MAX) {
    throw new DomainError(
      `Примечание длиннее ${NOTE_MAX} символов (${note.length}). Выберите работы из прайса для части сказанного или сократите примечание`,
    );
  }
  return note;
}
