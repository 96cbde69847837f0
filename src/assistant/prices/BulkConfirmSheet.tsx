/*
 * Shows the old and new price of each work before a bulk change is saved, and lets the user untick
 * lines. The list itself is drawn by TickSheet; what is added here is the text of a line and a
 * question about doubtful prices between the save button and the caller's onSave. The ticks live
 * with the caller, which gets the new lines through onChange and passes them back.
 */
import {Text} from 'react-native';
import type {Database} from '#/db/database';
import {formatRub, perUnit} from '#/domain';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {fontOf, tabular, type, usePalette} from '#/ui/theme';
import {crewsShareNote} from '#/widgets/prices/crews-share';
import type {BulkLine} from './price-ops';
import {bulkDoubts} from './price-ops';
import {TickSheet} from './TickSheet';

type BulkConfirmSheetProps = {
  title: string;
  note: string;
  lines: readonly BulkLine[];
  onChange: (lines: BulkLine[]) => void;
  onSave: () => void;
  onClose: () => void;
};

/** What the confirm sheet promises about the prices it leaves alone, and whose pay may change with the others. */
export function bulkNote(db: Database, objectId: string | null): string {
  // A null objectId stands for the main price list, any other for the list of that one object.
  const leftAlone =
    objectId === null
      ? 'Цены объектов сами не меняются - после сохранения предложу обновить, где была такая же цена.'
      : 'Меняются цены только этого объекта. Основной прайс и другие объекты - нет.';
  return [leftAlone, ...crewsShareNote(db, objectId)].join(' ');
}

export function BulkConfirmSheet({title, ...sheet}: BulkConfirmSheetProps) {
  const palette = usePalette();
  const {lines, onSave} = sheet;
  // The doubts are worked out at the press, from the lines as they are ticked by then. The
  // caller's onSave is handed over as the action of «Сохранить всё равно».
  const save = () =>
    askDespite('Проверьте цену', bulkDoubts(lines), {
      text: 'Сохранить всё равно',
      onPress: onSave,
    });
  // onSave must come after the spread: `sheet` carries the caller's own onSave, which would
  // otherwise win and skip the question.
  return (
    <TickSheet
      {...sheet}
      title={`Было → станет: ${title}`}
      saveTitle="Сохранить"
      onSave={save}
      textsOf={({name, unit, from, to, on}) => ({
        title: name,
        sub: (
          <Text style={tabular}>
            {`${formatRub(from)} → `}
            <Text style={[fontOf(type.bodyStrong), on && {color: palette.ink}]}>
              {formatRub(to)}
            </Text>
            {` ${perUnit(unit)}`}
          </Text>
        ),
        spoken: `${formatRub(from)} станет ${formatRub(to)}`,
      })}
    />
  );
}
