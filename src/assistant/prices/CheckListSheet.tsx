/*
 * Adapts TickSheet to lines that already carry their own texts. The text under the title is a
 * plain string, so it also serves as what a screen reader says.
 */
import type {TickedLine} from '#/ui/kit/selection';
import {TickSheet} from './TickSheet';

export interface CheckLine extends TickedLine {
  title: string;
  /** Stands under the title. */
  sub: string;
}

type CheckListSheetProps = {
  title: string;
  note: string;
  saveTitle: string;
  lines: readonly CheckLine[];
  onChange: (lines: CheckLine[]) => void;
  onSave: () => void;
  onClose: () => void;
};

export function CheckListSheet(props: CheckListSheetProps) {
  return <TickSheet {...props} textsOf={({title, sub}) => ({title, sub, spoken: sub})} />;
}
