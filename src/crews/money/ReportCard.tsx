/*
 * Turns one crew report into a flat list of card rows: a summary, the records while the card is
 * open, and the decision buttons while the report is submitted. Nothing here loads or changes the
 * report; presses go out through the callbacks, and what is shown follows from the props. The
 * typed reason also lives outside, in `reason`, whose text being null or not picks which of two
 * forms the decision takes.
 */
import {router} from 'expo-router';
import type {ReactElement} from 'react';
import {ToRates} from '#/crews/rates/ToRates';
import type {Money} from '#/domain';
import {formatRub} from '#/domain';
import type {MemberReportLine, OwnerReport} from '#/server/formats/team/crew-reports';
import type {Doubts} from '#/team/owner/inbox/report-doubts';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {cardSlices} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Row} from '#/ui/kit/Row';
import {Body, Muted, Title} from '#/ui/kit/Text';
import type {Remark} from '#/widgets/forms/useRemarks';
import {
  doubtTexts,
  followsRate,
  recordLabel,
  recordLineText,
  reportStanding,
  reportTitle,
} from './desk-texts';

const REASON_MAX = 300;

/**
 * One set of props serves the whole card: the summary and the decision both get all of it and pick
 * what they need.
 */
type ReportCardProps = {
  r: OwnerReport;
  /** What is left to pay on it, once it is accepted. */
  left: Money;
  /**
   * Keyed by a record's request_id; the summary groups them by kind, while a record shows the
   * texts of its own.
   */
  doubts: Doubts;
  /**
   * Blocks accepting, returning and paying; opening the records and cancelling the return stay
   * possible.
   */
  busy: boolean;
  /** Whether its records are shown. */
  open: boolean;
  onToggle: () => void;
  /** Why it is sent back. */
  reason: Remark;
  onAccept: () => void;
  /**
   * Gets the reason trimmed, and not blank.
   */
  onReturn: (reason: string) => void;
  /**
   * Without it the summary has no payment button, whatever is left to pay.
   */
  onPay?: () => void;
};

/** One report of a crew, as rows of a `LongScreen`: it may have hundreds of records. */
export function reportCard(props: ReportCardProps): ReactElement[] {
  const {r, open, doubts} = props;
  // The keys start with the report's id, so that rows of several reports can stand in one list
  // without clashing.
  return cardSlices([
    <Summary key={r.id} {...props} />,
    ...(open ? r.lines : []).map(record => (
      <ReportRecord
        key={`${r.id} ${record.request_id}`}
        record={record}
        doubt={doubts
          .get(record.request_id)
          ?.map(({text}) => text)
          .join('. ')}
      />
    )),
    ...(r.status === 'submitted' ? [<Decision key={`${r.id} decision`} {...props} />] : []),
  ]);
}

/**
 * Before acceptance the strong row shows the report's total, afterwards what is left. With a total
 * of 540 ₽ and 500 ₽ left it shows 500 ₽, and below it that 40 ₽ of 540 ₽ is paid.
 */
function Summary({r, left, doubts, busy, open, onToggle, onPay}: ReportCardProps) {
  const isWaiting = r.status === 'submitted';
  const isAccepted = r.status === 'accepted';
  return (
    <>
      <Title>{reportTitle(r)}</Title>
      <Muted>{reportStanding(r)}</Muted>
      <Row label="Работы (ставка бригады)" value={formatRub(r.works_total)} />
      <Row label="Закупки бригады (компенсация)" value={formatRub(r.materials_total)} />
      <Row
        strong
        label={isAccepted ? 'Долг бригаде по отчёту' : 'Итого'}
        value={formatRub(isAccepted ? left : r.total)}
      />
      {isAccepted && left < r.total && (
        <Muted>{`выплачено ${formatRub(r.total - left)} из ${formatRub(r.total)}`}</Muted>
      )}
      {followsRate(r) && (
        <Muted>До приёмки сумма по текущей ставке: поменяете ставку - пересчитается.</Muted>
      )}
      {isWaiting && r.unpriced > 0 && (
        <ToRates
          crew={r.member_id}
          note={`Без расценки работ: ${r.unpriced}. Задайте расценку бригады, потом примите.`}
        />
      )}
      {doubtTexts(r, doubts).map(text => (
        <Body key={text} danger>
          {text}
        </Body>
      ))}
      {r.return_reason ? <Muted>{`Причина возврата: ${r.return_reason}`}</Muted> : null}
      {onPay && left > 0 && (
        <Button title="Выплатить по отчёту" kind="secondary" disabled={busy} onPress={onPay} />
      )}
      <Button
        title={open ? 'Скрыть записи' : `Записи: ${r.lines.length}`}
        kind="secondary"
        onPress={onToggle}
      />
    </>
  );
}

type ReportRecordProps = {record: MemberReportLine; doubt: string | undefined};

/**
 * The lines are keyed by their position, which is enough for plain text that holds no state.
 */
function ReportRecord({record, doubt}: ReportRecordProps) {
  return (
    <>
      <Row secondary label={recordLabel(record)} value={formatRub(record.total)} />
      {record.lines.map((line, index) => (
        <Muted key={index}>{recordLineText(line)}</Muted>
      ))}
      {doubt && <Body danger>{doubt}</Body>}
      <Button
        title="Открыть запись"
        kind="secondary"
        onPress={() => router.push({pathname: '/team/inbox/[id]', params: {id: record.request_id}})}
      />
    </>
  );
}

/**
 * Accepting stays disabled while `r.unpriced` is above zero, even when nothing is busy; returning
 * doesn't depend on it.
 */
function Decision({r, busy, reason, onAccept, onReturn}: ReportCardProps) {
  const {text, write, close} = reason;
  // Compare with null and not for emptiness: `write('')` opens the form with an empty field, and a
  // check for a falsy text would keep it shut.
  if (text === null) {
    return (
      <ButtonRow>
        <Button title="Принять" disabled={busy || r.unpriced > 0} onPress={onAccept} />
        <Button title="Вернуть" kind="secondary" disabled={busy} onPress={() => write('')} />
      </ButtonRow>
    );
  }
  // A reason of spaces alone trims to nothing and leaves the button disabled.
  return (
    <>
      <Field
        label="Причина - её увидит бригада"
        maxLength={REASON_MAX}
        value={text}
        onChangeText={write}
      />
      <ButtonRow>
        <Button
          title="Вернуть"
          disabled={busy || !text.trim()}
          onPress={() => onReturn(text.trim())}
        />
        <Button title="Отмена" kind="secondary" onPress={close} />
      </ButtonRow>
    </>
  );
}
