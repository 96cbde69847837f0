/*
 * Turns the filled form into one function that books it. A call first goes through the question
 * about the told sum, whose answer hands on the work lines; these are put to the books' own
 * questions together with the warnings and the stock figures; only then does the save run. The
 * save posts inside the booking callback, stops the draft, deletes photos that the record has
 * dropped, and hands what was paid to the closing questions, the last of which leaves the form.
 */
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {localDay, parseRuDate} from '#/domain';
import {useBookingInPlaceOf} from '#/entry/jobs/unread-job';
import {getJob} from '#/ledger/jobs/jobs';
import type {Repeat} from '#/ledger/output/recorded-work';
import {enteredThere, typedFromMemory} from '#/ledger/output/recorded-work';
import {beyondSpent} from '#/ledger/output/spent-without-work';
import type {WriteoffLine} from '#/ledger/stock/writeoff-warnings';
import {askAboutToldBeside} from '#/recognition/voice/told-beside';
import {askAboutPrice} from '#/reports/sending/ask-about-price';
import {bookPaidWork} from '#/reports/sending/price-for-all';
import {attempt} from '#/ui/errors/show-error';
import {useSave} from '#/ui/hooks/useSave';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useWorkQuestion} from '#/widgets/forms/useWorkQuestion';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import {askAboutAsMuch} from './ask-about-as-much';
import {askAboutToldSum} from './ask-about-told-sum';
import type {OpenedOutput} from './open-output';
import {outputInput} from './output-state';
import {postOutput} from './post-output';
import type {OutputWorks} from './useOutputWorks';
import type {OutputWriteoffs} from './useOutputWriteoffs';

interface Filled {
  works: OutputWorks;
  writeoffs: OutputWriteoffs;
  /** The failed job that goes once the output is posted. */
  jobId?: string;
  /**
   * Called once the booking has gone through; from then on neither a change nor a late photo is
   * stored as a draft.
   */
  setPosted: () => void;
  /** Takes out of the draft what the books have. */
  leaveOut?: (repeat: Repeat) => void;
}

/** Books the form, after the questions that the books have about it. */
export function useOutputPosting(
  {opened, fields: state}: FollowedForm<OpenedOutput>,
  {works, writeoffs, jobId, setPosted, leaveOut}: Filled,
): () => void {
  const db = useWorkspaceDb();
  const {edited, saved} = opened;
  const {entry} = state;
  const book = useBookingInPlaceOf(jobId);
  const askToBook = useWorkQuestion();
  const write = (tx: Database, items: OutputWorks['lines'], spent?: readonly WriteoffLine[]) => {
    // `spent` arrives only by way of `book` below. Through `write` it is undefined, so both ways
    // share the same posting.
    const used = beyondSpent(writeoffs.lines, spent);
    const filled = {state, items, refused: works.refused, writeoffs: used};
    postOutput(tx, opened, filled, seedDeps);
  };
  const post = useSave(
    (items: OutputWorks['lines'], spent?: readonly WriteoffLine[]) => {
      const today = localDay(seedDeps.now());
      // Handed on uncalled, so that `bookPaidWork` runs the posting itself; `write` gets the
      // transaction that `book` opens for it.
      const bookIt = () => book(tx => write(tx, items, spent));
      const paid = bookPaidWork(db, state.objectId, bookIt, today);
      // Comes after the booking, so that a posting that throws leaves the draft being stored. It
      // comes before the closing questions, or a photo that got ready meanwhile would store a new
      // draft for work already posted.
      setPosted();
      // Deleted only after the booking, since until then the saved record still names them. With a
      // and b saved and b and c in the form, only a goes. A new entry has nothing to compare, so
      // nothing is deleted.
      const removed = edited?.photos.filter(uri => !entry.photos.includes(uri)) ?? [];
      removed.forEach(uri => deleteUnusedPhoto(db, uri));
      return paid;
    },
    paid => {
      const close = () => leave('/');
      const askToGoOn = () => (edited ? askAboutAsMuch(db, edited, works.lines, close) : close());
      const done = () => askAboutPrice(db, paid, askToGoOn);
      // Only an edit that has moved to another object gets the extra question; it receives `done`
      // to go on with.
      if (!edited || !state.move || !state.objectId) return done();
      askAboutToldBeside(db, edited.output, state.objectId, {deps: seedDeps, attempt, done});
    },
  );
  const ask = (items: OutputWorks['lines']) => {
    // Made for the questions alone, hence the null in place of the edited record. What is posted
    // is built anew in `postOutput`.
    const entered = outputInput(state, items, writeoffs.lines, null);
    const typedAt = typedFromMemory(entered.work_date, seedDeps.now());
    // A form that stands for a failed job takes the time from that job. If the job isn't found,
    // this is undefined and doesn't fall back on `typedAt`.
    const said_at = jobId ? getJob(db, jobId)?.created_at : typedAt;
    // Who repeats the work of another day knows that it is there.
    const isOfOther = saved && saved.output.work_date !== entered.work_date;
    const left_out = isOfOther ? [saved.output.id] : [];
    // Stays empty for an edit without a move, which therefore brings no work to ask about.
    const moved = edited && state.move ? [enteredThere(db, edited, entered)] : [];
    askToBook({
      day: parseRuDate(entry.date),
      work: edited ? moved : [{...entered, said_at, left_out}],
      warnings: writeoffs.warnings,
      advice: 'Можно открыть склад кнопками ниже - форма останется как есть.',
      spent: writeoffs.spent,
      lacking: writeoffs.lacking,
      write: tx => write(tx, items),
      book: spent => post(items, spent),
      leaveOut,
    });
  };
  return () => askAboutToldSum(db, edited, works.lines, ask);
}
