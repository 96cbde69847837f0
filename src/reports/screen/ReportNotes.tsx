import {IconText, Muted} from '#/ui/kit/Text';
import type {ViewNote} from './shown-blocks';

export function ReportNotes({notes}: {notes: readonly ViewNote[]}) {
  return notes.map(({text, warning}) =>
    warning ? (
      <IconText key={text} icon="triangle-alert" tone="warn">
        {text}
      </IconText>
    ) : (
      <Muted key={text}>{text}</Muted>
    ),
  );
}
