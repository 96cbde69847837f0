/*
 * Lets the user check several write-offs at one place and books them in one go. The lines live in
 * the followed form, and each render turns the used ones into input for the ledger. Saving is
 * possible only when every used line could be read. The same input goes to `useStockAt`, which
 * gives each line its stock text, collects the warnings and asks its questions. After that the
 * caller's `save` receives the booking as a callback, and its answer is passed on to `close`.
 */
import type {ReactNode} from 'react';
import {useMemo} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {ReturnedGoods} from '#/entry/purchase/ReturnedGoods';
import {listObjects} from '#/ledger/objects/objects';
import {listMaterials} from '#/ledger/stock/materials';
import type {ManualWriteoffInput} from '#/ledger/stock/writeoff-booking';
import {createManualWriteoffs} from '#/ledger/stock/writeoff-booking';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {changedLine} from '#/ui/kit/line-key';
import {Screen} from '#/ui/kit/Screen';
import {Body, IconText} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {MaterialLine} from '#/widgets/materials/MaterialLine';
import {StockWarnings} from '#/widgets/materials/StockWarnings';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {SaveButton} from '#/widgets/places/SaveButton';
import type {ProposedWriteoffs} from './open-writeoff';
import {useStockAt} from './useStockAt';
import type {ProposedLine} from './writeoff-form';
import {
  countDoubts,
  doubtAbout,
  readWriteoff,
  settled,
  usedLines,
  withOwnLine,
} from './writeoff-form';

type WriteoffsFormProps = {
  form: FollowedForm<ProposedWriteoffs>;
  /**
   * Replaces the default booking, for example where lying stock needs its own. It also runs in the
   * rehearsal, so it has to write through the database it is given and nowhere else.
   */
  write?: (db: Database, writeoffs: ManualWriteoffInput[], deps: ServiceDeps) => unknown;
  /** Saves what `book` writes, and gives false where there was nothing left to save. */
  save: (book: () => string) => boolean;
  /**
   * Receives what `save` returned, so false means there was nothing left to save.
   */
  close: (isSaved: boolean) => void;
  /** Stands over the lines. */
  start?: ReactNode;
};

/** Several write-offs at one place, to be checked and booked together. */
export function WriteoffsForm({
  form,
  write: writeAll = createManualWriteoffs,
  save: store,
  close,
  start,
}: WriteoffsFormProps) {
  const db = useWorkspaceDb();
  const {fields, enter} = form;
  const {place, lines} = fields;
  // Edits start from the form's current lines, not from those of this render, so two changes in a
  // row do not overwrite each other.
  const changeLines = (edit: (old: ProposedLine[]) => ProposedLine[]) =>
    form.change(old => ({...old, lines: edit(old.lines)}));
  const date = dateState(fields.date, typed => enter({date: typed}));
  const [objects] = useDbQuery(() => listObjects(db), [db], {still: true});
  const [all] = useDbQuery(() => listMaterials(db), [db], {still: true});
  // A reusable material is marked as used or worn out in the form for a single record, so it is
  // not offered here.
  const materials = useMemo(() => all.filter(material => !material.is_reusable), [all]);

  const used = usedLines(lines);
  // A line that cannot be read gives null and is dropped, which leaves this list shorter than
  // `used`.
  const writeoffs = used.flatMap(line => readWriteoff({...line, place}, date.iso) ?? []);
  // The two lengths show whether a line was dropped: three used lines with one unreadable give 2
  // against 3, and saving stays disabled. Without this check the remaining two would be booked and
  // the third silently lost. An empty form is not ready either.
  const isReady = used.length > 0 && writeoffs.length === used.length;
  // The rehearsal and the booking share this function, so the questions are asked about exactly
  // the lines that will be saved.
  const write = (tx: Database) => void writeAll(tx, writeoffs, seedDeps);
  // Not run by the form itself: the caller's `save` decides whether to call it, and gets back a
  // short text with the number of lines.
  const book = () => {
    write(db);
    return `позиций ${writeoffs.length}`;
  };
  const save = useSave(() => store(book), close);
  // What still lies there was taken by no work, unless that has taken another size for it.
  const isLying = used.every(({lying}) => lying !== undefined);
  // Null for the day turns off the checks for new write-offs, while `isLying` keeps the one
  // against material taken by work. With no used lines `every` is true as well, but then there is
  // nothing to write off.
  const stock = useStockAt(place, materials, writeoffs, isLying ? null : date.iso, [], isLying);
  const changeLine = (key: number, changed: Partial<ProposedLine>) =>
    changeLines(old => changedLine(old, key, changed));
  return (
    <Screen>
      <Card>
        <DateField label="Дата" state={date} />
        <PlaceChoice
          label="Куда"
          none="Корректировка склада"
          objects={objects}
          value={place}
          onChange={chosen => enter({place: chosen})}
        />
        {place === null && <ReturnedGoods />}
      </Card>
      {start}
      {lines.map(line => {
        // Null when nothing is in doubt; otherwise the same text marks the card and stands in its
        // head.
        const doubt = doubtAbout(line);
        return (
          <WarnCard key={line.key} when={doubt !== null}>
            <MaterialLine
              head={
                <>
                  <Body bold>{line.wording || 'Новая позиция'}</Body>
                  {doubt && <IconText icon="triangle-alert">{doubt}</IconText>}
                </>
              }
              line={line}
              materials={materials}
              objectId={place ?? null}
              stockOf={stock.lineOf}
              onChange={changed => changeLine(line.key, settled(changed))}
              remove={
                lines.length > 1
                  ? {
                      label: 'Убрать позицию',
                      // Matches by key and not by position, since the lines may have moved since
                      // this render. The last remaining line has no such button, so the form never
                      // becomes empty this way.
                      onPress: () => changeLines(old => old.filter(({key}) => key !== line.key)),
                    }
                  : undefined
              }
            />
          </WarnCard>
        );
      })}
      <Button
        title="Ещё позиция"
        icon="plus"
        kind="secondary"
        onPress={() => changeLines(withOwnLine)}
      />
      <StockWarnings warnings={stock.warnings} place={place} />
      <SaveButton
        place={place}
        day={date.iso}
        title={used.length > 1 ? `Списать (${used.length})` : 'Списать'}
        disabled={!isReady}
        onPress={() => stock.askToSave(write, save, countDoubts(used, materials))}
      />
    </Screen>
  );
}
