/*
 * Lets a member check work that was recognized from his voice before it goes to the owner. The job
 * gives the crew, the crew gives the object, and the object's price list is what the recognized
 * lines are matched with. `MemberVoiceForm` holds the editable entry, `UnmatchedCard` lets the
 * member pair leftover words with a work, and `Finish` either sends the result or discards the
 * job. Nothing is written until one of those two is confirmed in a dialog.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {formatDate, qtyWithUnit, toIsoDate} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {discardJob, jobCrew, jobFiles, jobResult, liveJob} from '#/ledger/jobs/jobs';
import {deleteFile} from '#/platform/kept-files';
import {NothingToConfirm} from '#/recognition/jobs/NothingToConfirm';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {requestMemberSync} from '#/team/hosts/team-sync';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObject} from '#/team/member/mirror/member-objects';
import type {CrewWork} from '#/team/member/routing/work-lines';
import {workLabel, worksOf} from '#/team/member/routing/work-lines';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewForm} from '#/widgets/forms/useNewForm';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import {typedNumber} from './draft-form';
import type {UnmatchedEntry, VoiceEntry, VoiceRecord} from './voice-form';
import {sendQuestion, sendVoiceRecord, voiceDay, voiceEntry, voiceRecord} from './voice-form';

/** Work dictated on a crew's object, to be checked and sent to its owner. */
export function MemberVoiceConfirm({jobId}: {jobId: string}) {
  const db = useWorkspaceDb();
  // Read once, on mount. The job stays the same object for as long as the screen lives, so a
  // change to the stored job doesn't pull the form away while it is being sent or discarded.
  const [job] = useState(() => liveJob(db, jobId));
  const crew = job && jobCrew(job);
  // Unlike the job, the object is queried, so a list that loads later can open the form. With no
  // crew the query gives no object.
  const [object] = useDbQuery(
    () => crew && memberObject(db, crew.space, crew.object_id),
    [db, job],
  );
  if (!job || !crew) {
    return (
      <EmptyScreen title="Запись не найдена" hint="Возможно, её уже отправили или отбросили." />
    );
  }
  // The view holds the price list, without which there is nothing to match the lines with. The job
  // is left in place in that case.
  return object?.view ? (
    <MemberVoiceForm job={job} object={object} />
  ) : (
    <NothingToConfirm
      jobId={jobId}
      title="Объект бригады недоступен"
      hint="Доступ закрыт или список объектов ещё не загрузился. Запись сохранится в разборе."
    />
  );
}

type FormProps = {job: Job; object: MemberObject};

/**
 * Makes a new list with one element merged and leaves the others as the same objects. State is
 * replaced and not mutated, which React relies on to notice the change. For `at` = 1 in a list of
 * three, the first and the third are passed on as they were.
 */
function changedAt<T>(list: readonly T[], at: number, changed: Partial<T>): T[] {
  return list.map((one, index) => (index === at ? {...one, ...changed} : one));
}

function MemberVoiceForm({job, object}: FormProps) {
  const today = toIsoDate(new Date());
  // The recognized result fills the form as its starting value. The date is formatted like typed
  // text, since `dateState` works on what stands in the field and gives `iso` back.
  const {fields: entry, change: setEntry} = useNewForm(() => ({
    ...voiceEntry(object, jobResult(job)),
    date: formatDate(voiceDay(job)),
  }));
  const date = dateState(entry.date, typed => setEntry(old => ({...old, date: typed})));
  return (
    <Screen>
      <Card>
        <Title>{object.name}</Title>
        <Body bold>Объект бригады - уйдёт владельцу на проверку</Body>
        {entry.transcript ? <Muted>{`«${entry.transcript}»`}</Muted> : null}
        <DateField label="Дата" state={date} max={today} />
      </Card>
      {entry.lines.length > 0 && (
        <Card>
          <Title>Работы</Title>
          {entry.lines.map((line, index) => (
            <Field
              key={line.ref}
              label={line.label}
              value={line.typed}
              onChangeText={typed =>
                setEntry(old => ({...old, lines: changedAt(old.lines, index, {typed})}))
              }
              parse={typedNumber}
              calc
            />
          ))}
        </Card>
      )}
      {entry.unmatched.length > 0 && (
        <Card>
          <Title>Не нашлось в прайсе объекта</Title>
          <Muted>
            Выберите работу из прайса бригады или оставьте сказанное примечанием для владельца.
          </Muted>
          {entry.unmatched.map((item, index) => (
            <UnmatchedCard
              key={index}
              item={item}
              works={worksOf(object)}
              onChange={changed =>
                setEntry(old => ({...old, unmatched: changedAt(old.unmatched, index, changed)}))
              }
            />
          ))}
        </Card>
      )}
      <Field
        label="Примечание владельцу"
        value={entry.note}
        onChangeText={note => setEntry(old => ({...old, note}))}
      />
      <Finish job={job} object={object} date={date.iso} entry={entry} />
    </Screen>
  );
}

/**
 * The picker needs an id for each choice, so this one stands for a `ref` of null. It must differ
 * from the id of every work.
 */
const TO_NOTE = {id: '__note__', name: 'В примечание'};

const TEXTS = {
  placeholder: 'прокладка, штроба, монтаж…',
  first: 'Прайс бригады',
  all: 'Весь прайс бригады',
  empty: 'прайс пока пуст',
  notFound: 'Не нашлось - проверьте название или оставьте сказанное примечанием.',
};

type UnmatchedCardProps = {
  item: UnmatchedEntry;
  works: readonly CrewWork[];
  onChange: (changed: Partial<UnmatchedEntry>) => void;
};

/**
 * An entry with `qty` 0 shows just the words that were said, without a quantity. A volume field
 * appears once a work is chosen. Going back to the note changes `ref` alone, so the typed volume
 * is still there if a work is picked again.
 */
function UnmatchedCard({item: {said, qty, unit, ref, typed}, works, onChange}: UnmatchedCardProps) {
  return (
    <Card>
      <Body bold>{qty === 0 ? `«${said}»` : `«${said}» · ${qtyWithUnit(qty, unit)}`}</Body>
      <ItemPicker
        label="Работа"
        items={[TO_NOTE, ...works.map(work => ({id: work.id, name: workLabel(work)}))]}
        value={ref ?? TO_NOTE.id}
        onChange={id => onChange({ref: id === TO_NOTE.id ? null : id})}
        texts={TEXTS}
      />
      {ref && (
        <Field
          label="Объём"
          value={typed}
          onChangeText={text => onChange({typed: text})}
          parse={typedNumber}
        />
      )}
    </Card>
  );
}

/**
 * Takes the date as ISO or null, and the entry as it stands at this render.
 */
function Finish({job, object, date, entry}: FormProps & {date: string | null; entry: VoiceEntry}) {
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  const params = {space: object.space, object: object.object_id};

  // Receives the finished record from the dialog and doesn't build it again, so what is sent is
  // what the member was asked about.
  const send = useSave(
    (record: VoiceRecord) => {
      // Comes first, because an error here must stop the steps below: the job's files may be
      // deleted only after the record has been stored.
      sendVoiceRecord(db, job.id, object, record, seedDeps);
      jobFiles(job).forEach(deleteFile);
      // The counts are refreshed once the job has been dealt with.
      refreshQueueCounts();
      requestMemberSync();
    },
    () => router.replace({pathname: '/team/[space]/[object]', params}),
  );
  // `voiceRecord` is called before the dialog opens, so a fault in the entry shows up instead of
  // the question. That is why the button runs this through `attempt`, after `askAboutDay` has
  // dealt with the date.
  const askToSend = () => {
    const record = voiceRecord(date, entry, worksOf(object));
    appAlert('Отправить владельцу?', sendQuestion(object.name, record), [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Отправить', onPress: () => send(record)},
    ]);
  };

  // Nothing was made for the owner here, so the counts are refreshed but no sync is requested.
  const discard = useSave(() => {
    discardJob(db, job.id, seedDeps);
    refreshQueueCounts();
  });
  const askToDiscard = () =>
    askBeforeLoss(
      'Отбросить запись?',
      'Разбор голоса удалится, владельцу ничего не уйдёт.',
      'Отбросить',
      discard,
    );
  return (
    <>
      <Button
        title="Отправить владельцу"
        onPress={() => askAboutDay(date, () => attempt(askToSend))}
      />
      <Button title="Отбросить запись" kind="secondary" onPress={askToDiscard} />
    </>
  );
}
