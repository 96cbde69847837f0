/*
 * Turns an update's message into short notes, picks how many to show, and names the running
 * script.
 */
import {capitalized, formatMoment} from '#/domain';
import {trimEnd} from '#/domain/trim-end';
import type {ScriptUpdates} from '#/platform/script-service';

const NOTES_COLLAPSED = 2;
const NOTES_EXPANDED = 8;

/** Release notes as separate items; the comma of "1,5 мм" separates nothing. */
export function otaNotes(text?: string | null): string[] {
  // A comma or semicolon needs whitespace after it, while a line break separates alone. Empty
  // pieces, as between two breaks, drop out.
  return (text ?? '')
    .split(/[;,]\s|[\r\n]/)
    .map(piece => trimEnd(piece.trim(), '.;,'))
    .filter(Boolean)
    .map(capitalized);
}

export function shownNotes(notes: readonly string[], expanded: boolean) {
  // Of 12 notes 10 are further; with two or fewer there is nothing to toggle.
  const further = notes.length - NOTES_COLLAPSED;
  const toggle = expanded ? 'Свернуть' : `Подробнее (ещё ${further})`;
  return {
    notes: notes.slice(0, expanded ? NOTES_EXPANDED : NOTES_COLLAPSED),
    toggle: further > 0 ? toggle : null,
  };
}

export function scriptLabel({
  enabled,
  embedded,
  createdAt,
}: Pick<ScriptUpdates, 'enabled' | 'embedded' | 'createdAt'>): string | null {
  if (!enabled) return null;
  if (embedded || !createdAt) return 'встроенная версия';
  return `обновление от ${formatMoment(createdAt.toISOString())}`;
}
