/*
 * Records speech, has it recognised as prices and holds the resulting rows until the user saves or
 * drops them. A clip goes from `useVoiceInput` through `hear` and `recognise` to the server, and
 * the answer is merged with the rows already standing and put on screen by `show`. Clips that fail
 * for want of a network wait in `unsent` to be sent again. `save` hands accepted changes to the
 * host through `onSave` and keeps whatever is still open. Layout is the host's too: it gets the
 * controls and the review rows as parts to place.
 */
import type {ReactElement, ReactNode, RefObject} from 'react';
import {useCallback, useEffect, useRef, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {appDb} from '#/db/app-db';
import type {ReviewRow} from '#/domain';
import {becomesNew, pricePerUnit} from '#/domain';
import type {PriceChange, PriceUpdate} from '#/ledger/prices/work-types';
import {isAppActive} from '#/platform/app-state';
import {deleteFile} from '#/platform/kept-files';
import type {KnownPrices} from '#/recognition/contexts';
import {toldPrices} from '#/recognition/contexts';
import {keloClient} from '#/server/clients';
import type {VoicePricesResult} from '#/server/formats/voice';
import {isOffline} from '#/server/errors';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useClosing} from '#/ui/hooks/useClosing';
import {Button} from '#/ui/kit/Button';
import type {RowScroller} from '#/ui/kit/LongScreen';
import {Muted, Warning} from '#/ui/kit/Text';
import {useWorkspaceActions} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {useEarlierInput, useUnfinishedForm} from '#/widgets/forms/useUnfinishedForm';
import type {VoiceState} from '#/widgets/voice/useVoiceInput';
import {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import type {VoiceClip} from '#/widgets/voice/voice-input';
import {VoiceMeter} from '#/widgets/voice/VoiceMeter';
import {VoiceStage} from '#/widgets/voice/VoiceStage';
import {PriceReview} from './PriceReview';
import type {ObjectWorks} from './voice-prices';
import {countDictated, dictatedRows, dictatedToSave, joinsObject} from './voice-prices';

/** Draws the host's `LongScreen`: `controls` in its head, `review` among its rows. */
export type VoicePricesHost = (parts: {
  controls: ReactNode;
  review: readonly ReactElement[];
  scroller: RefObject<RowScroller | null>;
  /** Whether something dictated would be lost if another view took the place of this one. */
  holdsDictated: boolean;
}) => ReactNode;

type VoicePricesProps = {
  buildContext: () => KnownPrices;
  /** Tells whether the changes were saved. */
  onSave: (changes: readonly PriceChange[], updates: readonly PriceUpdate[]) => boolean;
  big?: boolean;
  hint?: string;
  /** Called once all that was dictated is saved or left out. */
  onDone?: () => void;
  /** Gets the number of rows that wait to be saved. */
  onDraftsChange?: (count: number) => void;
  /** Stands above the save button while saving would make new works. */
  footer?: (added: readonly ReviewRow[]) => ReactNode;
  /** The way on without saving; with it the save button stays in view as well. */
  wayOn?: ReactNode;
  /**
   * Called afresh each time its answer is needed, because the works of the object may change while
   * rows are waiting.
   */
  inObject?: () => ObjectWorks;
  children: VoicePricesHost;
};

type Heard = Pick<VoicePricesResult, 'transcript' | 'warnings'> & {objectWorks?: ObjectWorks};

const NOTHING: Heard = {transcript: '', warnings: []};

export const SPEECH_LOST = {
  title: 'Уйти без сохранения?',
  text: 'То, что вы надиктовали, пропадёт.',
};

const REFUSAL = 'Разрешите микрофон в настройках телефона или добавьте работу вручную.';
const SPEAK = 'Говорите. Нажмите ещё раз, чтобы закончить';

/** Prices said aloud and checked by the user; writing them is the host's business. */
export function VoicePrices({
  buildContext,
  onSave,
  big = false,
  hint,
  onDone,
  onDraftsChange,
  footer,
  wayOn,
  inObject,
  children,
}: VoicePricesProps) {
  const screen = useWorkspaceActions();
  const closing = useClosing();
  // Input restored from an unfinished form seeds the three states below. It is saved without
  // `objectWorks`, which are asked for anew instead of being brought back stale.
  const earlier = useEarlierInput<{
    heard: Heard;
    rows: readonly ReviewRow[];
    unsent?: readonly VoiceClip[];
  }>();
  /** Recordings that didn't get through. */
  const [unsent, setUnsent] = useState(earlier?.unsent ?? []);
  const [isSending, run] = useBusy();
  const [rows, setRows] = useState(earlier?.rows ?? []);
  const [{transcript, warnings, objectWorks, round}, setHeard] = useState(() => ({
    ...(earlier ? {...earlier.heard, objectWorks: inObject?.()} : NOTHING),
    round: 0,
  }));
  // A recording is out for a while, and a function started before it sees the rows of its own
  // render. The refs give such functions, and the cleanup on unmount, the present values; the
  // effect without a dependency list refreshes them after each render.
  const latestRows = useRef(rows);
  const latestUnsent = useRef(unsent);
  useEffect(() => {
    latestRows.current = rows;
    latestUnsent.current = unsent;
  });
  // The empty list makes the cleanup run on unmount and not on every change of `unsent`, which
  // would delete files still waiting to be sent.
  useEffect(
    () => () => {
      // What the phone ends comes back with its recordings.
      if (isAppActive()) latestUnsent.current.forEach(({uri}) => deleteFile(uri));
    },
    [],
  );

  // Every change of the whole list goes through here, so that `round` rises and the host learns
  // the new count. Edits to single rows go straight to `setRows` and leave `round` as it is.
  const show = (heard: Heard, next: readonly ReviewRow[]) => {
    setHeard(old => ({...heard, round: old.round + 1}));
    setRows(next);
    onDraftsChange?.(next.length);
  };
  const clear = () => show(NOTHING, []);
  const drop = (clip: VoiceClip) => {
    deleteFile(clip.uri);
    setUnsent(old => old.filter(other => other !== clip));
  };
  // The context is taken before the request and used again for its answer, so the rows are matched
  // against the same prices that the server was told. An answer without prices still goes through
  // `show`, so its transcript is visible behind the alert.
  const recognise = async (clip: VoiceClip) => {
    const context = buildContext();
    const recording = {...clip, name: 'prices.m4a'};
    const result = await keloClient().voicePrices(recording, toldPrices(context));
    const works = inObject?.();
    // The user may have answered while the recording was out.
    const standing = latestRows.current;
    show(
      {...result, objectWorks: works},
      dictatedRows(result, context, {inObject: works, standing}),
    );
    if (result.prices.length > 0) return;
    screen.appAlert(
      'Цены',
      'Не расслышал ни одной работы с ценой - попробуйте ещё раз: «название, цена, за что».',
    );
  };
  // Just an offline failure keeps the clip for another try. The error is thrown on in every case,
  // since the caller still has to learn that the recording failed.
  const hear = async (clip: VoiceClip, keep: () => void) => {
    try {
      await recognise(clip);
    } catch (error) {
      if (isOffline(error)) {
        keep();
        setUnsent(old => [...old, clip]);
      }
      throw error;
    }
  };
  // Clips go one after another, as each answer is merged with the rows left by the one before. A
  // clip is dropped after it has been recognised: if the second of three fails, the first is gone
  // and the last two stay in `unsent`.
  const sendAgain = async () => {
    for (const clip of unsent) {
      await recognise(clip);
      drop(clip);
    }
  };
  // The context is built anew, as prices may have changed since the dictation. With no changes
  // `onSave` isn't called and the step counts as saved; when the host refuses, the rows stay as
  // they are. If two of three rows are saved, the third remains under the same transcript, the
  // host is told of 1 draft, and `onDone` waits for a later save that leaves nothing.
  const save = () => {
    const {changes, updates, rest} = dictatedToSave(rows, buildContext());
    if (!attempt(closing.begin)) return;
    const isSaved = changes.length === 0 || onSave(changes, updates);
    closing.end();
    if (!isSaved) return;
    if (rest.length > 0) return show({transcript, warnings: [], objectWorks: inObject?.()}, rest);
    clear();
    onDone?.();
  };
  // A host that counts the rows says itself what its way on leaves behind.
  const holdsInput = rows.length + unsent.length > 0 && !onDraftsChange;
  // Clears the rows and also deletes the files of the unsent clips, which `clear` alone leaves in
  // place. It is offered only when there was earlier input to discard.
  const startOver = () => {
    clear();
    unsent.forEach(drop);
  };
  useUnfinishedForm(
    holdsInput ? {heard: {transcript, warnings}, rows, unsent} : null,
    earlier && startOver,
  );
  // `ReviewRowCard` is memoised, so this function keeps its identity until `objectWorks` changes;
  // a new one on each render would defeat that. For a row that joins the object the price is shown
  // by itself, without the usual line for a change.
  const describe = useCallback(
    (row: ReviewRow) =>
      row.status === 'change' && joinsObject(row, objectWorks)
        ? {chip: 'Добавится в объект', line: pricePerUnit(row)}
        : null,
    [objectWorks],
  );

  const voice = useVoiceInput(hear, {
    refusal: REFUSAL,
    mayStart: () => requireAiConsent(appDb),
  });
  const added = rows.filter(row => row.accept && becomesNew(row));
  // Speech counts as unsaved from the start of the recording until its answer has been handled.
  const isHeard = voice.recording || voice.busy;
  // Rows and unsent clips are kept by the unfinished form, so the question is for speech that has
  // nothing else beside it. While the first recording runs, leaving asks and `holdsDictated` is
  // true; with two rows and no recording nothing is asked, yet `holdsDictated` stays true for the
  // host.
  useLossQuestion(isHeard && rows.length + unsent.length === 0 && !onDraftsChange, SPEECH_LOST);
  const holdsDictated = rows.length + unsent.length > 0 || isHeard;
  const controls = (
    <>
      {big ? <Stage {...voice} /> : <RecordButton {...voice} hint={hint} />}
      {unsent.length > 0 && (
        <Button
          title="Отправить запись ещё раз"
          icon="send"
          kind="secondary"
          disabled={isSending || isHeard}
          onPress={() => run(sendAgain)}
        />
      )}
      {transcript !== '' && <Muted>{`«${transcript}»`}</Muted>}
      {warnings.map((warning, index) => (
        <Warning key={index} text={warning} />
      ))}
    </>
  );
  // `PriceReview` is mounted even without rows, because the host is drawn inside it and needs the
  // controls to begin dictating. The review parts are then replaced by an empty list.
  return (
    <PriceReview
      rows={rows}
      round={round}
      onChange={setRows}
      onSave={save}
      onCancel={clear}
      toSave={own => countDictated(own, objectWorks)}
      saveTitle="Сохранить цены"
      describe={describe}
      pinSave={wayOn !== undefined && rows.length > 0}
      wayOn={wayOn}
      beforeActions={added.length > 0 && footer?.(added)}
    >
      {(review, scroller) =>
        children({controls, review: rows.length > 0 ? review : [], scroller, holdsDictated})
      }
    </PriceReview>
  );
}

type Microphone = VoiceState & {toggle: () => void};

/**
 * `busy` goes before `recording` in the caption, and the stage can't be pressed until the clip has
 * been dealt with.
 */
function Stage({toggle, ...voice}: Microphone) {
  const {recording, busy} = voice;
  return (
    <>
      <VoiceStage
        {...voice}
        disabled={busy}
        accessibilityLabel={recording ? 'Остановить запись' : 'Надиктовать цены'}
        onPress={toggle}
      />
      <View style={styles.caption}>
        <Muted>{busy ? 'Разбираю…' : recording ? SPEAK : 'Нужна сеть'}</Muted>
      </View>
    </>
  );
}

function RecordButton({toggle, hint, ...voice}: Microphone & {hint?: string}) {
  const {recording, busy} = voice;
  // The hint gives way to the instruction while recording, and to nothing while the clip is being
  // recognised.
  const line = recording ? SPEAK : !busy && hint;
  return (
    <>
      <Button
        title={recording ? 'Закончить' : 'Надиктовать работы'}
        kind={recording ? 'danger' : 'secondary'}
        icon={recording ? 'square' : 'mic'}
        disabled={busy}
        onPress={toggle}
      />
      <VoiceMeter {...voice} />
      {line ? <Muted>{line}</Muted> : null}
    </>
  );
}

const styles = StyleSheet.create({caption: {alignItems: 'center'}});
