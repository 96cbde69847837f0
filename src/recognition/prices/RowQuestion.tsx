/*
 * Chooses which question a review row puts to the user and offers the answers as buttons and
 * links. A row that is neither recognised nor settled gets one of three questions about which work
 * it means; any other row gets what still applies to it, such as confirming a doubted price or
 * taking an answer back. Nothing is remembered here: each tap sends a row changed by a
 * `review-row` helper to `onChange`, and the next question follows from that row.
 */
import type {ReviewRow, WorkRef} from '#/domain';
import {canAccept, formatRub, isContainedIn, isRecognised, isSettled, pricePerUnit} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Body, Warning} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {
  answerSimilar,
  asOtherWork,
  asSameWork,
  leaveOut,
  NOWHERE,
  placeRow,
  toggleAccept,
} from './review-row';
import {answerTitle, otherWorkTitle, placeLabel, sameWorkTitle, unitWarning} from './review-texts';

/**
 * Leaving a row out means two things: a work with a current price keeps it, so the title names
 * that price, while a row without one is simply not saved.
 */
const leaveTitle = ({current}: ReviewRow) =>
  current ? `Оставить ${formatRub(current.price)}` : 'Не сохранять';

type RowQuestionProps = {row: ReviewRow; onChange: (row: ReviewRow) => void};

/** What the row asks, and the ways to answer it other than by typing. */
export function RowQuestion({row, onChange}: RowQuestionProps) {
  const {status, current, candidate} = row;
  const leave = () => onChange(leaveOut(row));
  // The order of the checks matters when a row has both: `places` go before `candidate`, and
  // `SameWork` is the question left when there is neither. The link for leaving the row out stands
  // under all three, so no question has to be answered to get past it.
  if (!isRecognised(row) && !isSettled(row)) {
    return (
      <>
        {row.places ? (
          <WhichPlace row={row} places={row.places} onChange={onChange} />
        ) : candidate ? (
          <WhichWork row={row} candidate={candidate} onChange={onChange} />
        ) : (
          <SameWork row={row} onChange={onChange} />
        )}
        <TextLink title={leaveTitle(row)} onPress={leave} />
      </>
    );
  }
  // After the return above, a row that isn't settled is a recognised one. If it can be accepted as
  // it stands, it is doubted and gets two buttons, to accept or to leave out. If it can't, the
  // bare link at the end is its way out, so an open row shows the leaving answer exactly once and
  // a settled row doesn't show it.
  const isOpen = !isSettled(row);
  const isDoubted = isOpen && canAccept(row);
  return (
    <>
      {isDoubted && (
        <ButtonRow>
          <Button
            title={current ? 'Поменять цену' : 'Цена верная'}
            kind="secondary"
            onPress={() => onChange(toggleAccept(row))}
          />
          <Button title={leaveTitle(row)} kind="secondary" onPress={leave} />
        </ButtonRow>
      )}
      {candidate && (
        <TextLink
          title={`${answerTitle(row)} · изменить ответ`}
          onPress={() => onChange(answerSimilar(row, null))}
        />
      )}
      {status === 'change' && row.price !== current?.price && (
        <TextLink title={otherWorkTitle(row)} onPress={() => onChange(asOtherWork(row))} />
      )}
      {isOpen && !isDoubted && <TextLink title={leaveTitle(row)} onPress={leave} />}
    </>
  );
}

/** Asks whether the known work of the row's name is meant, which stands elsewhere in a list. */
function SameWork({row, onChange}: RowQuestionProps) {
  return (
    <>
      <Button
        title={sameWorkTitle(row)}
        kind="secondary"
        onPress={() => onChange(asSameWork(row))}
      />
      <Button
        title={otherWorkTitle(row)}
        kind="secondary"
        onPress={() => onChange(asOtherWork(row))}
      />
    </>
  );
}

/** Asks which of the known works of its name the row is. */
function WhichPlace({
  row,
  places,
  onChange,
}: RowQuestionProps & {places: NonNullable<ReviewRow['places']>}) {
  // The answer is passed on as the heading, not as the work, and the heading is the React key too,
  // so headings have to differ within one row. `NOWHERE` takes the place of a heading when none of
  // the works is meant.
  return (
    <>
      {places.map(({heading, work}) => (
        <Button
          key={heading}
          title={`${placeLabel(heading)}: сейчас ${pricePerUnit(work)}`}
          kind="secondary"
          onPress={() => onChange(placeRow(row, heading))}
        />
      ))}
      <Button
        title="Нет, новая работа"
        kind="secondary"
        onPress={() => onChange(placeRow(row, NOWHERE))}
      />
    </>
  );
}

/** Asks whether the row is the known work that it resembles. */
function WhichWork({row, candidate, onChange}: RowQuestionProps & {candidate: WorkRef}) {
  // «Прокладка кабеля в штробе» is hardly the one «в гофре».
  const isOther = !isContainedIn(row.name, candidate.name);
  // `asNew` is the answer itself: true makes the row a new work, false makes it the candidate.
  // Null, which the link for changing an answer sends, stands for no answer.
  const answer = (title: string, asNew: boolean) => (
    <Button title={title} kind="secondary" onPress={() => onChange(answerSimilar(row, asNew))} />
  );
  const same = answer('Да, обновить её', false);
  const other = answer('Нет, новая работа', true);
  // Both answers are offered either way; `isOther` just puts the likelier one first.
  return (
    <>
      <Body>{`Похоже, это «${candidate.name}» (${pricePerUnit(candidate)}) - то же самое?`}</Body>
      <Warning text={unitWarning(row)} />
      <ButtonRow>
        {isOther ? other : same}
        {isOther ? same : other}
      </ButtonRow>
    </>
  );
}
