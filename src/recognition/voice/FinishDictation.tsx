/*
 * Ends the checking of a dictation: it is booked, kept for later or discarded. Booking passes
 * through a chain of questions, about the object, then unentered money, then prices that differ
 * from the list, then the work itself, and writes only after the last. A money question may send
 * the user to a form; on his return the focus effect takes the chain up again. Afterwards he goes
 * on to the next part of the telling, or to the object.
 */
import {router, useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useRef, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {rehearse} from '#/db/immediately';
import {formatRub, inQuotes, isFarOff, localDay, parseRubles} from '#/domain';
import {discardJob} from '#/ledger/jobs/jobs';
import {siteOfTelling} from '#/ledger/output/told-site';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import type {WriteoffIssue, WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {onBackground} from '#/platform/app-state';
import {deleteFile} from '#/platform/kept-files';
import {askAboutPrice} from '#/reports/sending/ask-about-price';
import {bookPaidWork} from '#/reports/sending/price-for-all';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {appAlert} from '#/ui/dialogs/app-alert';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {askDespite} from '#/ui/dialogs/ask-despite';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useLatest} from '#/ui/hooks/useLatest';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {leave} from '#/ui/navigation/leave';
import {useGoOn} from '#/ui/navigation/useGoOn';
import {usePendingDelete} from '#/ui/undo/usePendingDelete';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useWorkQuestion} from '#/widgets/forms/useWorkQuestion';
import {StockWarnings} from '#/widgets/materials/StockWarnings';
import type {ComingPhotos} from '#/widgets/photos/useComingPhotos';
import {correctedSince} from '#/widgets/prices/old-price';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import type {previewWriteoffs} from './booking';
import {postDictation, saidWork, lineDoubts} from './booking';
import {closeDone} from './close-done';
import {openCorrections} from './corrections';
import type {Dictation} from './dictation';
import type {VoiceConfirmDraft, VoiceWorkLine} from './draft';
import {hasUnbooked, hasWork, included, mainButton, spokenText, unheededPrices} from './draft';
import type {VoiceEntry} from './parts';
import {placeAndDay} from './parts';
import type {SiteDoubt} from './useSiteDoubt';
import type {ToldCard} from './useToldMoney';
import {isSettled} from './useToldMoney';
import type {useVoiceDraft} from './useVoiceDraft';

type FinishProps = {
  dictation: Dictation;
  draft: VoiceConfirmDraft;
  /** What he told of in the same breath: it stands there as soon as this is done with. */
  next: VoiceEntry | undefined;
  coming: ComingPhotos;
  workDate: string | null;
  told: readonly ToldCard[];
  /** The same, if the day is right on its object, whatever he has called it. */
  toldHere: readonly ToldCard[];
  siteDoubt: SiteDoubt | null;
  /** Of the write-offs. */
  warnings: readonly WriteoffIssue[];
  /** Those that can be told before it is known what of the day is new. */
  shown: readonly WriteoffIssue[];
  less: ReturnType<typeof previewWriteoffs>['less'];
} & Pick<ReturnType<typeof useVoiceDraft>, 'change' | 'leaveOut' | 'takeSpokenPrices'>;

function priceText({said, price, ...told}: VoiceWorkLine): string {
  // `price` is the text in the field, and one that can't be read is shown as zero.
  return `${said}: вы сказали ${spokenText(told)}, в прайсе объекта ${formatRub(parseRubles(price) ?? 0)}.`;
}

/** The three ways out: book, go on later, discard. */
export function FinishDictation({
  dictation,
  draft,
  next,
  coming,
  workDate,
  told,
  toldHere,
  siteDoubt,
  warnings: issues,
  shown,
  less,
  change,
  leaveOut,
  takeSpokenPrices,
}: FinishProps) {
  const warnings = issues.map(issue => issue.text);
  const db = useWorkspaceDb();
  const {refreshQueueCounts} = useWorkspaceQueue();
  // These two decide where the money belongs, and so which object is opened on leaving.
  const {isMoneyOnly, isPlaced} = draft;
  // Money stands where he has said, whatever object he had to press for the recording.
  const [paidFor] = useDbQuery(
    () => (isMoneyOnly ? siteOfTelling(db, dictation, {isPlaced}) : null),
    [db, dictation, isMoneyOnly, isPlaced],
    {still: true},
  );
  const {id: shownId} = paidFor ?? dictation.object;
  const objectRoute = {pathname: '/object/[id]', params: {id: shownId}} as const;
  const goBack = () => leave(objectRoute);
  const leaveFor = useGoOn();
  // The next part replaces this screen, so that going back doesn't lead to a dictation that is
  // done with.
  const goOn = () =>
    next
      ? router.replace({pathname: '/confirm/voice/[id]', params: {id: next.jobId}})
      : leaveFor(objectRoute);

  const deleting = usePendingDelete();
  // Counts the corrections still open, for the main button. A pending deletion can open or settle
  // one, hence `deleting`.
  const [waiting] = useDbQuery(
    () => openCorrections(db, [...draft.items, ...draft.writeoffs]).length,
    [db, dictation, draft, deleting],
  );

  const {id} = dictation.job;
  // A dictation with nothing left to do is closed when the app goes to the background or this
  // screen goes away, and the queue's counts are refreshed only if it was. Listening stops before
  // the last attempt to close.
  useEffect(() => {
    const close = () => {
      if (attempt(() => closeDone(db, id, seedDeps))) refreshQueueCounts();
    };
    const stopListening = onBackground(close);
    return () => {
      stopListening();
      close();
    };
  }, [db, id, refreshQueueCounts]);
  // Who goes back to mend something isn't asked twice.
  const [answered, setAnswered] = useState<readonly string[]>([]);
  // Answers are kept by the card's key for as long as the screen is mounted. After it is opened
  // anew, unsettled cards are asked about again.
  const isLeft = (one: ToldCard) => !isSettled(one) && !answered.includes(one.key);
  const left = told.filter(isLeft);
  const isEntered = left.length === 0 && hasUnbooked(draft);
  // The focus effect reads these through a ref, so that it runs on a visit and not whenever a
  // callback changes. `askToPost` is wrapped because it is declared further down and can't be read
  // yet.
  const latest = useLatest({goOn, isEntered, askToPost: () => askToPost()});
  // A ref and not state: the words added in one dialog must be there when `book` runs from the
  // next, without waiting for a render.
  const paidLater = useRef<readonly string[]>([]);
  /** He pressed the button, and went to enter what it asked for. */
  const isPosting = useRef(false);
  // The first focus makes it 1, so anything above that is a return from another screen.
  const [visits, setVisits] = useState(0);
  useFocusEffect(useCallback(() => setVisits(count => count + 1), []));
  // Back from the form where the last of it was saved, he is done; if he hasn't entered it, he goes on with the draft.
  useEffect(() => {
    // Closing is tried first, and only a dictation that was closed leads on.
    const {goOn, isEntered, askToPost} = latest.current;
    attempt(() => visits > 1 && closeDone(db, id, seedDeps) && goOn());
    // The chain resumes only if the button had been pressed and no money is left to ask about. The
    // mark is cleared either way, so an abandoned form doesn't start a booking on some later
    // visit.
    if (isEntered && isPosting.current) askToPost();
    isPosting.current = false;
  }, [visits, db, id, latest]);

  const askToBook = useWorkQuestion();
  // Both the trial and the real booking go through here, so they can't differ in the day or in the
  // payments put off.
  const book = (tx: Database, said: VoiceConfirmDraft, taken?: readonly WriteoffLine[]) =>
    postDictation(
      tx,
      dictation,
      {...said, paidLater: paidLater.current},
      workDate,
      seedDeps,
      taken,
    );
  const {askAbout, sheet} = useOldPriceQuestion(db);
  const post = useSave(
    (said: VoiceConfirmDraft, taken?: readonly WriteoffLine[]) => {
      // Has to be read before the booking, which may change these prices: the comparison after it
      // shows which ones were corrected.
      const before = listObjectPrice(db, dictation.object.id);
      // Files are deleted only after the booking has returned; if it throws, they stay.
      const bookIt = () => book(db, said, taken).forEach(deleteFile);
      const paid = bookPaidWork(db, dictation.object.id, bookIt, localDay(seedDeps.now()));
      refreshQueueCounts();
      return {paid, corrected: correctedSince(db, dictation.object.id, before)};
    },
    // With a spoken price that was to be the object's.
    ({paid, corrected}) => askAbout(corrected, () => askAboutPrice(db, paid, goOn)),
  );
  // Takes the draft as an argument because the one with the spoken prices may not have been
  // rendered yet.
  const askToBookAt = (said: VoiceConfirmDraft) =>
    askToBook({
      day: workDate,
      work: saidWork(db, dictation, said, workDate),
      doubts: lineDoubts(db, dictation.object.id, said),
      warnings,
      advice: 'Можно уйти на склад - черновик сохранится.',
      record: issues.find(issue => issue.record)?.record,
      ...less(),
      // Writes into the transaction it is given and ignores the returned files. Only `book` below
      // goes on to delete them, refresh the queue and leave.
      write: tx => void book(tx, said),
      book: taken => post(said, taken),
      leaveOut: recorded => {
        // The returned draft is what counts here: the `draft` of this render still has the lines
        // that were just left out.
        const left = leaveOut(recorded);
        // With work to book or a correction open, the user stays on the screen.
        if (hasUnbooked(left) || openCorrections(db, [...left.items, ...left.writeoffs])[0]) return;
        // All that he told is in the books; only photos may be missing there.
        if (left.photos.length > 0) askToDiscard();
        else discard();
      },
    });
  const waysTo = (buttons: readonly ToldCard['button'][]) => {
    return {ways: buttons.map(({title: text, onPress}) => ({text, onPress}))};
  };
  const leaveHere = () => {
    // The new draft isn't rendered yet at the next line, so the cards come from `toldHere`, worked
    // out beforehand for just this answer.
    change({isPlaced: true});
    askAboutMoney(toldHere.filter(isLeft));
  };
  // Money alone goes where he has said, and there is nothing to leave here.
  const doubt = hasUnbooked(draft) ? siteDoubt : null;
  // Without a doubt the list of reasons is empty and the answer leads on to the money. The arrow
  // there passes no argument, so that `askAboutMoney` falls back to `left`.
  const askToPost = () =>
    askDespite(
      'На том ли объекте?',
      doubt ? [doubt.text] : [],
      {text: 'Оставить здесь', onPress: doubt ? leaveHere : () => askAboutMoney()},
      doubt ? waysTo(doubt.buttons) : {},
    );
  // Of a payment and a purchase, one may be in the books already.
  const askAboutMoney = ([first, ...others] = left): void => {
    // Asks about one card at a time and calls itself with the rest: two cards make two questions,
    // and the empty list then leads to the prices.
    if (!first) return askAboutPrices();
    const {key, words, own, correct, button, text, putOff} = first;
    const settled = (text: string, settle: () => void) => {
      const onPress = () => {
        // If settling fails, the chain stops here and the card remains unanswered.
        if (!attempt(settle)) return;
        setAnswered(before => [...before, key]);
        // Goes on with `others` and not with `left`, which in this render still contains the card
        // just answered.
        askAboutMoney(others);
      };
      return {text, onPress};
    };
    // The words go into the draft that is booked, so the payment isn't forgotten. A card with its
    // own `putOff` uses that instead.
    const wait = () => (paidLater.current = [...paidLater.current, words]);
    const later = settled('Внесу позже', putOff ?? wait);
    // If the payment came as a job of its own, that job is discarded, or it would go on waiting.
    const proceed = settled('Уже внесено', () => own && discardJob(db, own.id, seedDeps));
    const ways = (correct ? [correct, button] : [button]).map(({onPress, ...way}) => ({
      ...way,
      // Set on leaving for the form, so that the return from it continues the booking without
      // another press.
      onPress: () => (onPress(), (isPosting.current = true)),
    }));
    askDespite('Внесите и это', [text], proceed, {ways: [...waysTo(ways).ways, later]});
  };
  const askAboutPrices = () => {
    // With no work there are no prices or work questions to go through, and the draft is booked
    // directly.
    if (!hasWork(draft)) return post(draft);
    const unheeded = dictation.isCrewObject ? [] : unheededPrices(draft);
    if (unheeded.length === 0) return askToBookAt(draft);
    // Tried out before the question, so that a refusal shows before the user has picked a price in
    // vain.
    if (!attempt(() => rehearse(db, tx => void book(tx, draft)))) return;
    const asSaid = (text: string, isForObject: boolean) => {
      // `takeSpokenPrices` returns the changed draft, which is passed straight on; true makes the
      // spoken price the object's from now on.
      return {text, onPress: () => askToBookAt(takeSpokenPrices(isForObject))};
    };
    const asListed = {text: 'По прайсу', onPress: () => askToBookAt(draft)};
    const asToldHere = asSaid('Сказанная, только здесь', false);
    // «На девять тысяч» may be what all of it came to, «бесплатно» can't.
    const isSum = unheeded.some(
      ({spoken, price}) => spoken && isFarOff(spoken, parseRubles(price) ?? 0),
    );
    // A spoken figure far from the list puts the listed price first, as it may be a sum for the
    // whole work. If 9 000 was said of a work listed at 450 and `isFarOff` agrees, «По прайсу»
    // leads. Keeping the price for the object is offered only if some spoken price isn't zero, so
    // free work alone never sets it.
    appAlert('Какая цена верна?', unheeded.map(priceText).join('\n'), [
      ...(isSum ? [asListed, asToldHere] : [asToldHere, asListed]),
      ...(unheeded.some(({spoken}) => spoken)
        ? [asSaid('Сказанная, и дальше на объекте', true)]
        : []),
      {text: 'Вернуться', style: 'cancel'},
    ]);
  };

  const discard = useSave(
    () => {
      discardJob(db, dictation.job.id, seedDeps);
      refreshQueueCounts();
    },
    next ? goOn : goBack,
  );
  // Payments, purchases and wishes that he told with all of it wait here.
  const going = [
    placeAndDay(dictation.object.name, workDate),
    ...told.flatMap(({words, isEntered}) => (words && !isEntered ? inQuotes(words) : [])),
    ...included(draft.buys).map(({name}) => `купить «${name}»`),
  ].join('; ');
  // With another part to come, or payments put off, the warning names just what is lost here and
  // says that the rest stays.
  const discarded =
    next || draft.paidLater?.length
      ? `Не будет проведено только это: ${going}. Остальное, что вы рассказали, останется.`
      : 'Выработка не будет проведена.';
  // Also reached from `leaveOut`, when the books have everything but the photos.
  const askToDiscard = () => askBeforeLoss('Отбросить запись?', discarded, 'Отбросить', discard);
  // Leaving writes nothing at this point, because the draft is kept as it changes. Only the main
  // button passes through `coming.hold`; the other two don't depend on the photos.
  return (
    <>
      <StockWarnings warnings={shown.map(issue => issue.text)} place={dictation.object.id} />
      <Button {...coming.hold(mainButton(draft, workDate !== null, waiting))} onPress={askToPost} />
      <Button title="Сохранить черновик и выйти" kind="secondary" onPress={goBack} />
      <Button title="Отбросить запись" kind="danger" onPress={askToDiscard} />
      {sheet}
    </>
  );
}
