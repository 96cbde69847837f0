/*
 * Draws the form for one output record, new or edited, and wires its parts together. The typed
 * state comes from the followed form; works are worked out from that state, and write-offs from
 * the state and those works, so a typed volume flows down to materials, stock tiles and warnings.
 * Edits go back as functions of the old state through one change function, while photos have a
 * setter of their own. Locking, moving to another object, posting, deleting and repeating are all
 * decided here, and the sections below only receive the results.
 */
import {router} from 'expo-router';
import {useCallback, useState} from 'react';
import {bookDay, parseRuDate} from '#/domain';
import {JobRecording} from '#/entry/jobs/JobRecording';
import {useNewObject} from '#/widgets/forms/created-object';
import {useNewMaterial} from '#/widgets/materials/useNewMaterial';
import {DeleteRecordButton} from '#/entry/record/DeleteRecordButton';
import {crewsRecord} from '#/entry/record/deletion';
import {RecordHead} from '#/entry/record/RecordHead';
import {recordWarning} from '#/entry/record/record-warning';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {draftHasContent, readManualDraft} from '#/ledger/output/output-drafts';
import type {Repeat} from '#/ledger/output/recorded-work';
import {requireVolumes} from '#/ledger/output/outputs';
import {planOutputMove} from '#/ledger/output/output-edits';
import {getMaterialOrThrow} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useLatest} from '#/ui/hooks/useLatest';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Locked} from '#/ui/kit/Locked';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title, Warning} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useCrewRefusal} from '#/widgets/crews/useCrewRefusal';
import {useMovableObjects} from '#/widgets/crews/useMovableObjects';
import {requireStored} from '#/widgets/forms/form-state';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {StockTiles} from '#/widgets/materials/StockTiles';
import {StockWarnings} from '#/widgets/materials/StockWarnings';
import {PhotoStrip} from '#/widgets/photos/PhotoStrip';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import type {OpenedOutput} from './open-output';
import {customersStay, movedOutput, moveQuestion, takenAlong, withoutNorm} from './output-move';
import type {OutputEntry} from './output-state';
import {chooseObject, draftOf, startOver, withNewMaterial} from './output-state';
import {onlyNew} from './output-works';
import {OutputHead} from './OutputHead';
import {withVolumes} from './followed-material';
import {useOutputDraft} from './useOutputDraft';
import {useOutputPosting} from './useOutputPosting';
import {useOutputWorks} from './useOutputWorks';
import {useOutputWriteoffs} from './useOutputWriteoffs';
import {WorksSection} from './WorksSection';
import type {ChangeWorks} from './WorkVolume';
import {ExtraWriteoffs, NormWriteoffs} from './WriteoffSection';

type OutputFormProps = {
  form: FollowedForm<OpenedOutput>;
  /** The failed job that goes once the output is posted. */
  jobId?: string;
  /** What an owner is to be asked for who has accepted the record. */
  toChange?: string;
};

export function OutputForm({form, jobId, toChange}: OutputFormProps) {
  const db = useWorkspaceDb();
  // The two halves of the form: opened says what it was opened with (the mode and any edited
  // record), and state holds the fields that edits change.
  const {opened, fields: state} = form;
  const {mode, edited} = opened;
  const coming = useComingPhotos();
  const {change, setPhotos, setPosted} = useOutputDraft(form, jobId);
  const {objectId, entry} = state;
  const [objects] = useDbQuery(() => listObjects(db), [db, opened], {still: true});
  // Falsy for a new output, so no refusal or deletion is tied to a record then. The day passed is
  // the stored one, not the date being typed.
  const record = edited && crewsRecord('output', edited.output, edited.output.work_date);
  const refusal = useCrewRefusal(record, objectId);
  const isLocked = refusal !== null;
  const movable = useMovableObjects(objects, edited !== null, edited?.output.object_id);
  const works = useOutputWorks(state, opened);
  const writeoffs = useOutputWriteoffs(state, works.items, opened);
  // Narrows change to the entry and leaves the object, prices and list state as they were. Being a
  // function of the old entry, two edits in a row don't overwrite each other.
  const changeEntry = useCallback(
    (edit: (old: OutputEntry) => OutputEntry) => change(old => ({...old, entry: edit(old.entry)})),
    [change],
  );
  // Volumes don't go through changeEntry: withVolumes also gets the database, the opened record
  // and the whole state, since more than the typed volumes may depend on them.
  const changeVolumes = useCallback<ChangeWorks>(
    edit => change(old => withVolumes(db, opened, old, edit)),
    [db, opened, change],
  );

  const choose = useCallback(
    (id: string) => {
      // The draft of the chosen object is read before the state changes, and only for a new
      // output. In an edit null is passed, so a stored draft can't mix with the record.
      const draft = mode === 'new' ? readManualDraft(db, id) : null;
      change(old => chooseObject(old, id, draft, opened));
    },
    [db, mode, opened, change],
  );
  const [swapping, setSwapping] = useState<string | null>(null);
  // Looked up by id in the current norm lines, so it is undefined when nothing is being swapped or
  // when the line has gone since.
  const swapped = useLatest(writeoffs.norms.find(({id}) => id === swapping));
  const newMaterial = useNewMaterial(
    useCallback(
      (id: string, line: number | null) => {
        // The callback brings only an id, so the material is read back from the database; a
        // missing one throws before the entry is touched.
        const made = getMaterialOrThrow(db, id);
        const {current} = swapped;
        changeEntry(old => withNewMaterial(old, made, line, current));
        setSwapping(null);
      },
      [db, changeEntry, swapped],
    ),
  );

  // Moves an edited record only after a question. The plan is made from the accepted works, so
  // refused volumes have to pass the check first or nothing is asked. The question describes the
  // same plan that the confirm button applies; cancelling changes nothing, and the object field
  // goes on showing the old object.
  const askToMove = (id: string) => {
    if (!edited || !attempt(() => requireVolumes(works.refused))) return;
    const name = getObject(db, id)?.name ?? 'другой объект';
    const plan = planOutputMove(db, works.items, id, edited.output);
    const warning = record && recordWarning(db, record);
    const along = takenAlong(plan, opened.wrongLine, withoutNorm(writeoffs.norms));
    const staying = customersStay(db, edited);
    appAlert('Перенести выработку?', moveQuestion(name, plan, staying, along, warning), [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Перенести', onPress: () => change(old => movedOutput(old, {id, name}, plan))},
    ]);
  };

  // One handler for picking an object: an edited record asks first, a new output switches at once.
  // It is held in a ref because makeObject below is created once, yet must call the handler of the
  // latest render.
  const take = useLatest(edited ? askToMove : choose);
  const makeObject = useNewObject(useCallback(id => take.current(id), [take]));

  // The job from the route wins over the one kept in the entry.
  const typedJob = jobId ?? entry.jobId;
  // Clears the form to today's book day, then deletes the photos. The photo list is the one of
  // this render, taken before the clearing, so it still names the files that the draft had.
  const dropDraft = () => {
    change(old => startOver(old, bookDay(new Date())));
    entry.photos.forEach(uri => deleteUnusedPhoto(db, uri));
  };
  // Handles works that are already recorded. With lines A and B, no growth and both ids in again,
  // nothing new is left and the whole draft goes; with only A in again, the draft stays and
  // onlyNew edits its volumes. Any growth also keeps the draft.
  const leaveOut = ({growth, again}: Repeat) => {
    const isAll = growth.length === 0 && works.items.every(line => again.has(line.object_work_id));
    if (isAll) dropDraft();
    else changeVolumes(old => onlyNew(old, again));
  };
  // Leaving out repeated works is offered for a new output only; an edited record gets no such
  // handler.
  const askToPost = useOutputPosting(form, {
    ...{works, writeoffs, setPosted},
    jobId: typedJob,
    leaveOut: mode === 'new' ? leaveOut : undefined,
  });

  const askToStartOver = () =>
    askBeforeLoss(
      'Начать заново?',
      'Черновик этой выработки удалится: объёмы, списание, примечание и фото.',
      'Удалить черновик',
      dropDraft,
    );

  // Opens a copy of the saved record as a new output. The storage check comes first, so if it
  // throws, the screen stays and the typed changes are still there.
  const repeat = (copyId: string) =>
    void attempt(() => {
      // What was typed before the owner accepted the record can no longer be saved.
      if (!isLocked) requireStored(form);
      // Replaces this screen, so going back doesn't return to the form that was left.
      router.replace({pathname: '/output/new', params: {copyId}});
    });

  const {missingOn} = newMaterial;
  const section = {objectId: objectId ?? '', writeoffs, change: changeEntry, missingOn};
  // What the main button needs: an object, at least one accepted work, a known total and a date
  // that parses. A total of zero passes, as only null blocks it.
  const isReady =
    objectId !== null &&
    works.items.length > 0 &&
    works.total !== null &&
    parseRuDate(entry.date) !== null;
  // Refused volumes count as work here. With no accepted line and one refused, the sum is 1: an
  // edited record is not taken for an emptied one, and the user sees the disabled save button
  // instead of the advice to delete.
  const hasNoWork = works.items.length + works.refused.length === 0;
  const isEmptied = edited !== null && hasNoWork;
  // Built once and placed in one of two spots: under the warning when the record is emptied, or at
  // the end of the screen otherwise.
  const deletion = record && !isLocked && <DeleteRecordButton {...record} />;
  return (
    <Screen>
      <RecordHead record={record} refusal={refusal} toChange={toChange} />
      <JobRecording jobId={typedJob} />
      <Locked when={isLocked}>
        <OutputHead
          opened={opened}
          state={state}
          objects={movable.objects}
          isFixed={movable.isFixed}
          note={isLocked ? null : movable.note}
          onObject={id => take.current(id)}
          onNewObject={makeObject}
          onChange={changed => changeEntry(old => ({...old, ...changed}))}
        />
        {objectId && (
          <>
            <WorksSection
              objectId={objectId}
              isEdit={mode === 'edit'}
              state={state}
              works={works}
              change={change}
              changeWorks={changeVolumes}
            />
            <NormWriteoffs {...section} swapping={swapping} setSwapping={setSwapping} />
            <ExtraWriteoffs {...section} entry={entry} />
          </>
        )}
      </Locked>
      {objectId && (
        <>
          {!isLocked && (
            <StockTiles
              objectId={objectId}
              lines={writeoffs.toTake}
              onNewMaterial={newMaterial.make}
            />
          )}
          {!isLocked && <StockWarnings warnings={writeoffs.warnings} place={objectId} />}
          <Card>
            <Title>Фото</Title>
            <PhotoStrip
              key={mode === 'new' ? objectId : mode}
              uris={entry.photos}
              coming={coming}
              onChange={photos => setPhotos(objectId, photos)}
              params={mode === 'new' ? {objectId} : undefined}
              locked={isLocked}
            />
          </Card>
        </>
      )}
      {refusal ? (
        <Body danger>{refusal}</Body>
      ) : isEmptied ? (
        <>
          <Warning text="Работ в записи не осталось. Если их и не было, удалите её." />
          {deletion}
        </>
      ) : (
        <>
          {hasNoWork && writeoffs.lines.length > 0 && (
            <Muted>Впишите объём работы. Только материал спишите через «Склад → Списать».</Muted>
          )}
          <Button
            {...coming.hold({
              title: edited ? 'Сохранить изменения' : 'Провести выработку',
              disabled: !isReady,
            })}
            onPress={askToPost}
          />
        </>
      )}
      {mode === 'new' && objectId && draftHasContent(draftOf(entry)) && (
        <>
          <Button title="Сохранить черновик и выйти" kind="secondary" onPress={() => leave('/')} />
          <Button title="Начать заново" kind="secondary" onPress={askToStartOver} />
          <Muted>Черновик сохраняется сам. Вернуться: объект → «Выработка вручную».</Muted>
        </>
      )}
      {edited && (
        <>
          <Button
            title="Повторить сегодня"
            kind="secondary"
            onPress={() => repeat(edited.output.id)}
          />
          {!isEmptied && deletion}
        </>
      )}
    </Screen>
  );
}
