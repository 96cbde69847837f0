/*
 * Takes a dictation about finished work or a purchase and turns it into a recognition job in the
 * workspace database. The mode picks the texts, the places on offer and the kind of job, and the
 * chosen place goes into that job. A finished clip passes through enqueue and on to recognise; a
 * clip handed to onLeft is enqueued as well, and a question then decides whether the queue runs or
 * the job is dropped. Recording stays disabled until work has an object, while a purchase can do
 * without one.
 */
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import type {JobContext} from '#/ledger/jobs/jobs';
import {dropUnreadJob, enqueueJob} from '#/ledger/jobs/jobs';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {deleteFile} from '#/platform/kept-files';
import {useOnline} from '#/platform/network';
import {buildReceiptContext, buildVoiceContext} from '#/recognition/contexts';
import {askAfterSheet, useSheetQuestion} from '#/recognition/jobs/sheet-question';
import {useSheetRecognition} from '#/recognition/jobs/useRecognition';
import {voiceToday} from '#/recognition/voice-buys';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import type {ChoiceOption} from '#/ui/kit/Choice';
import {Screen} from '#/ui/kit/Screen';
import {SheetHeader} from '#/ui/kit/SheetHeader';
import {Muted} from '#/ui/kit/Text';
import {fromSheet} from '#/ui/navigation/from-sheet';
import {spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import type {VoiceClip} from '#/widgets/voice/voice-input';
import {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import {VoiceStage} from '#/widgets/voice/VoiceStage';

const WORK = {
  title: 'Надиктовать',
  place: {label: 'Объект'},
  prompt: 'Нажмите и расскажите, что сделали',
  example:
    'Например: «проложил сто двадцать метров кабеля, поставил десять подрозетников, кабеля ушло сто тридцать. Завтра купить гофру, заказчик пусть привезёт щит».',
  tooShort: 'Подержите запись подольше и скажите, что сделали.',
};

/**
 * Unlike WORK, the place here has a text for "none", because a purchase with a null place is valid
 * and goes to the warehouse.
 */
const PURCHASE = {
  title: 'Приход голосом',
  place: {label: 'Приход на объект', none: 'На склад'},
  prompt: 'Нажмите и расскажите, что купили',
  example:
    'Например: «купил в Стройдворе пятьдесят метров кабеля ВВГ три на полтора по шестьдесят два рубля и двадцать подрозетников по восемнадцать».',
  tooShort: 'Подержите запись подольше и скажите, что купили.',
};

const WAITING = {
  title: 'Запись сохранена',
  offline: 'Разберу, когда появится связь.',
  status: 'Статус - на плашке вверху экрана.',
};

const NO_OBJECT = 'Сначала создайте объект на вкладке «Объекты».';
/**
 * Shown in place of NO_OBJECT when finished objects exist, since the picker then offers those.
 */
const ALL_FINISHED =
  'Все объекты завершены. Выберите любой и скажите, у кого работали: новый объект создадите потом.';

/**
 * In milliseconds, so a clip must last one second; the hint for a shorter one is the tooShort text
 * of the current mode.
 */
const LEAST_MS = 1000;

const LOST = 'Запись будет удалена.';

type VoiceOverlayProps = {
  mode?: string;
  objectId?: string;
  /** A crew member's objects whose work goes to their owner. */
  crewChoices: (db: Database) => ChoiceOption<string>[];
  /** The job for such an object; null for any other. */
  crewJob: (db: Database, place: string) => JobContext | null;
};

/** The sheet in which the user says what was done or, with the mode "receipt", what was bought. */
export function VoiceOverlay({mode, objectId, crewChoices, crewJob}: VoiceOverlayProps) {
  const db = useWorkspaceDb();
  // Any mode but "receipt" means work, a missing one included.
  const isWork = mode !== 'receipt';
  const texts = isWork ? WORK : PURCHASE;
  const [objects] = useDbQuery(() => listObjects(db), [db], {still: true});
  const [crewObjects] = useDbQuery(
    () => (isWork ? crewChoices(db) : []),
    [db, isWork, crewChoices],
    {still: true},
  );
  const offered = objects.length + crewObjects.length;
  // The id is looked up once, on the first render, so an id that getObject does not find starts as
  // no choice instead of reaching a job.
  const [chosen, setChosen] = useState(() => (objectId && getObject(db, objectId)?.id) || null);
  // A sole object is preselected for work: one own object and no crew objects gives its id. One
  // crew object and no own ones also makes offered 1, but objects[0] is then undefined and the
  // place stays null until the user picks it. A purchase is left at null, which means the
  // warehouse.
  const place = chosen ?? (isWork && offered === 1 ? (objects[0]?.id ?? null) : null);
  const lacksObject = isWork && place === null;
  // Turns false as soon as a finished object is chosen, which hides the message; the picker goes
  // on listing finished objects because it tests offered instead.
  const hasNoneInWork = lacksObject && offered === 0;
  // Who finishes his jobs in the evening has none in the morning, and an old customer may have called.
  const [finished] = useDbQuery(() => listObjects(db, ['done']), [db], {still: true});

  const recognise = useSheetRecognition(WAITING);
  const {runQueue, refreshQueueCounts} = useWorkspaceQueue();
  // Shared by both ways a recording can end, so a clip gets the same job whether the user waits
  // for the answer or leaves.
  const enqueue = ({uri}: VoiceClip, keep: () => void) => {
    // crewJob goes first and returns null for an own object, which then gets the ordinary
    // voice_output job. Work without a place would fall through to the receipt branch, so the
    // stage has to stay disabled while lacksObject is true.
    const context: JobContext =
      isWork && place
        ? (crewJob(db, place) ?? {
            kind: 'voice_output',
            object_id: place,
            ctx: buildVoiceContext(db, place),
          })
        : {
            kind: 'voice_receipt',
            object_id: place,
            ctx: {...buildReceiptContext(db), ...voiceToday(new Date())},
          };
    // The job is stored before keep() is called: if enqueueJob throws, the clip is not marked as
    // kept for a job that does not exist.
    const jobId = enqueueJob(db, {payload_uri: uri, context}, seedDeps);
    keep();
    return jobId;
  };
  const {toggle, drop, ...voice} = useVoiceInput((clip, keep) => recognise(enqueue(clip, keep)), {
    // It waits among the jobs already: the phone may end the app before the answer.
    onLeft: (clip, keep) => {
      const jobId = enqueue(clip, keep);
      refreshQueueCounts();
      const discard = () =>
        attempt(() => {
          // The job leaves the database first and its files are deleted after, so a failed drop
          // does not leave a job pointing at a deleted recording.
          dropUnreadJob(db, jobId, seedDeps).forEach(deleteFile);
          refreshQueueCounts();
        });
      // The job is already stored when the question is asked, so the answer only chooses between
      // running the queue now and discarding.
      askAfterSheet(LOST, () => void runQueue(), discard);
    },
    refusal: 'Разрешите микрофон в настройках телефона',
    least: {ms: LEAST_MS, hint: texts.tooShort},
  });
  const {recording, busy} = voice;
  // Covers leaving in the middle of a recording, when there is no job yet and drop is enough;
  // onLeft handles a clip that already exists.
  useSheetQuestion(recording, LOST, drop);
  const prompt = lacksObject ? 'Для записи нужен объект' : texts.prompt;
  return (
    <Screen>
      <SheetHeader title={texts.title} />
      <Card>
        {hasNoneInWork && <Muted>{finished.length > 0 ? ALL_FINISHED : NO_OBJECT}</Muted>}
        {(!hasNoneInWork || finished.length > 0) && (
          <PlaceChoice
            {...texts.place}
            objects={isWork && offered === 0 ? finished : objects}
            crewObjects={crewObjects}
            value={place}
            onChange={setChosen}
          />
        )}
        {parseTeamObjectKey(place) && (
          <Muted>Объект бригады: работы уйдут владельцу на проверку, в ваш учёт не попадут.</Muted>
        )}
      </Card>
      <VoiceStage
        {...voice}
        disabled={lacksObject || busy}
        onPress={toggle}
        accessibilityLabel={recording ? 'Закончить запись' : 'Начать запись'}
      />
      <Prompt
        text={busy ? 'Разбираю…' : recording ? 'Говорите. Нажмите, чтобы закончить' : prompt}
        example={texts.example}
      />
      {isWork && <ByHand objectId={place} disabled={recording || busy} />}
    </Screen>
  );
}

/**
 * The live region lets a screen reader announce the change from prompt to recording to busy
 * without moving the focus.
 */
function Prompt({text, example}: {text: string; example: string}) {
  const {ink, inkMuted} = usePalette();
  return (
    <View style={styles.prompt}>
      <Text aria-live="polite" style={[type.heading, styles.centred, {color: ink}]}>
        {text}
      </Text>
      <Text style={[type.small, styles.centred, {color: inkMuted}]}>{example}</Text>
    </View>
  );
}

/**
 * The connection changes only the wording and the weight of the button; manual entry works offline
 * too. Without a chosen place the form opens with no objectId.
 */
function ByHand({objectId, disabled}: {objectId: string | null; disabled: boolean}) {
  const online = useOnline();
  return (
    <Card>
      <Muted>
        {online
          ? 'Удобнее руками - выберите работы из прайса.'
          : 'Нет интернета. Запись не пропадёт: сохранится и разберётся сама, когда появится связь. Или введите выработку вручную - сразу.'}
      </Muted>
      <Button
        title="Ввести вручную"
        icon="pencil"
        kind={online ? 'secondary' : 'primary'}
        disabled={disabled}
        onPress={() => fromSheet({pathname: '/output/new', params: objectId ? {objectId} : {}})}
      />
    </Card>
  );
}

const styles = StyleSheet.create({
  prompt: {gap: spacing.sm},
  centred: {textAlign: 'center'},
});
