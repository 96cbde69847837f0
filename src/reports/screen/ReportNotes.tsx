/*
 * Draws each note as a warning or as muted text, keyed by its text, so equal texts must not meet
 * in one list.
 */
import {Muted, Warning} from '#/ui/kit/Text';
import type {ViewNote} from './shown-blocks';

export function ReportNotes({notes}: {notes: readonly ViewNote[]}) {
  return notes.map(({text, warning}) =>
    warning ? <Warning key={text} text={text} /> : <Muted key={text}>{text}</Muted>,
  );
}
