/*
 * Draws one report of a crew member: its period, its sums and the actions its state allows. What
 * is shown comes from one card, read by a query keyed on the report and the two dates. While the
 * report is a draft, the date fields feed both that query and an effect that stores them. The
 * buttons change the local database, and the changes that concern the owner go through
 * `tellOwner`, which then asks for a member sync. Sending stores the period first, then asks, and
 * queues the report only once he agrees.
 */
import {useEffect, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {formatPeriod, formatRub, toIsoDate} from '#/domain';
import {deleteDraft, getReportHead} from '#/reports/records/records';
import {brigadeReportWriter} from '#/reports/sending/sent-reports';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {takeOverRecords} from '#/team/member/drafts/record-drafts';
import {
  keepReportDraft,
  queueBrigadeReport,
  retryBrigadeReport,
  withdrawBrigadeReport,
} from '#/team/member/reports/queue';
import {DateField} from '#/ui/dates/DateField';
import {useRuDate} from '#/ui/dates/useRuDate';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {ObjectName} from '#/widgets/places/ObjectName';
import type {CardNote, ReportCard} from './report-card';
import {readReportCard} from './report-card';

type BrigadeReportViewProps = {objectId: string; id: string};

/**
 * It has no `onPress`, so choosing it closes the dialog and changes nothing. `as const` keeps the
 * style a literal type instead of widening it to a string.
 */
const CANCEL = {text: 'Отмена', style: 'cancel'} as const;

/** A crew member's report to the owner of the object, whom he calls his customer. */
export function BrigadeReportView({objectId, id}: BrigadeReportViewProps) {
  const db = useWorkspaceDb();
  const today = toIsoDate(new Date());
  // The initializer runs once for each mount, so the stored head only seeds the date fields. What
  // the effect below writes back can't reset a field while he types in it.
  const [opened] = useState(() => getReportHead(db, id));
  // A report with no stored period, or with no head at all, starts as today to today.
  const from = useRuDate(opened?.period_from ?? today);
  const to = useRuDate(opened?.period_to ?? today);
  // The dates of the fields go into the read, not the stored ones, so the card follows the typing
  // without waiting for the effect to store it.
  const [card] = useDbQuery(
    () => readReportCard(db, objectId, id, {from: from.iso, to: to.iso}),
    [db, objectId, id, from.iso, to.iso],
  );
  const refresh = useTeamLive();
  // A card that isn't found counts as no draft, so the effect below writes nothing for it.
  const isDraft = card?.isDraft ?? false;
  // This stands above the early return because hooks must run in the same order on each render. It
  // stores the period on opening and after each change. While either date has no `iso`, nothing is
  // written and the stored period stays as it was.
  useEffect(() => {
    if (!isDraft || !from.iso || !to.iso) return;
    try {
      keepReportDraft(db, id, {from: from.iso, to: to.iso}, seedDeps);
    } catch {
      // Dates or sums that no report can have: he is told when he sends it.
    }
  }, [db, id, isDraft, from.iso, to.iso]);

  if (!card) return <EmptyScreen title="Отчёт не найден" hint="Возможно, он удалён." />;
  return (
    <Screen onRefresh={refresh}>
      <Card>
        <ObjectName id={objectId} />
        <Title>{card.title}</Title>
        {card.isDraft ? (
          <>
            <DateField label="С" state={from} max={today} />
            <DateField label="По" state={to} max={today} />
          </>
        ) : (
          card.period && <Body>{formatPeriod(card.period)}</Body>
        )}
        <Notes notes={card.notes} />
      </Card>
      <Totals totals={card.totals} />
      <Actions objectId={objectId} id={id} card={card} />
    </Screen>
  );
}

/**
 * The text serves as the key, so the notes of one list must differ from each other.
 */
function Notes({notes}: {notes: readonly CardNote[]}) {
  return notes.map(({text, danger}) =>
    danger ? (
      <Body key={text} danger>
        {text}
      </Body>
    ) : (
      <Muted key={text}>{text}</Muted>
    ),
  );
}

/**
 * Without `totals` there are no sums to draw for the period, and a hint to check its dates takes
 * the place of the rows.
 */
function Totals({totals}: Pick<ReportCard, 'totals'>) {
  return (
    <Card>
      {totals ? (
        <>
          <Row label="Работы (по ставке бригады)" value={formatRub(totals.works)} />
          <Row label="Свои закупки (компенсирует заказчик)" value={formatRub(totals.materials)} />
          <Row label={totals.label} value={formatRub(totals.total)} strong />
          <Notes notes={totals.notes} />
        </>
      ) : (
        <Muted>Проверьте даты периода.</Muted>
      )}
    </Card>
  );
}

type ActionsProps = BrigadeReportViewProps & {card: ReportCard};

function Actions({objectId, id, card}: ActionsProps) {
  const db = useWorkspaceDb();
  const {appAlert} = useWorkspaceActions();

  // Runs the change at once and asks for a sync only if `attempt` returns true, so a change that
  // failed starts no exchange.
  function tellOwner(change: () => void): void {
    if (attempt(change)) requestMemberSync();
  }

  // The effect of the view swallows a failed write, so the period is stored again here through
  // `attempt`. If that fails, or the card has no period, the press ends before any question is
  // asked.
  function send(): void {
    const {period, totals} = card;
    if (!period || !attempt(() => keepReportDraft(db, id, period, seedDeps))) return;
    // Fixed before the dialog, so the question and the queue get the same sum even if the card is
    // redrawn while the dialog stands. Missing totals count as 0.
    const seen = totals?.total ?? 0;
    const queue = () => queueBrigadeReport(db, id, brigadeReportWriter, seedDeps, seen);
    appAlert(
      'Отправить заказчику?',
      `${formatPeriod(period)}: ${formatRub(seen)}.\n\nДолг заказчика появится, когда он примет отчёт. Пока отчёт у заказчика, записи периода не правятся - сначала отзовите отчёт.`,
      [CANCEL, {text: 'Отправить', onPress: () => tellOwner(queue)}],
    );
  }

  function takeOver(): void {
    // The count in the question and the change use the same list, that of the press. Records that
    // turn up while the dialog is open are not taken unasked.
    const change = () => takeOverRecords(db, card.earlier, seedDeps);
    appAlert(
      'Взять на этот аккаунт?',
      `Записей с прежнего аккаунта: ${card.earlier.length}. Они уйдут заказчику с этого и войдут в отчёт.\n\nЕсли прежние ещё ждут заказчика, попросите его отклонить их, иначе он примет работу дважды.`,
      [CANCEL, {text: 'Взять', onPress: () => tellOwner(change)}],
    );
  }

  // Deleting a draft asks for no member sync, unlike the changes that go through `tellOwner`. The
  // screen is left for the object's own report page, as the draft it showed is gone.
  const remove = useSave(
    () => deleteDraft(db, id, seedDeps),
    () => leave({pathname: '/report/[objectId]', params: {objectId}}),
  );
  function askToRemove(): void {
    askBeforeLoss('Удалить черновик?', 'Работы и закупки в учёте останутся.', 'Удалить', remove);
  }

  function withdraw(): void {
    askBeforeLoss(
      'Отозвать отчёт?',
      'Отчёт вернётся в черновики, записи снова можно править. Нужна связь, если отчёт уже ушёл.',
      'Отозвать',
      () => tellOwner(() => withdrawBrigadeReport(db, id, seedDeps)),
    );
  }

  // Retrying starts without a question, in contrast to sending and withdrawing.
  const retry = () => tellOwner(() => retryBrigadeReport(db, id));

  // The two flags of a report that is no longer a draft are independent: it can show both buttons,
  // one of them or none.
  return card.isDraft ? (
    <>
      <Button title="Отправить заказчику" icon="check" disabled={!card.canSend} onPress={send} />
      {card.earlier.length > 0 && (
        <Button title="Взять записи прежнего аккаунта" kind="secondary" onPress={takeOver} />
      )}
      <Button title="Удалить черновик" icon="trash-2" kind="secondary" onPress={askToRemove} />
    </>
  ) : (
    <>
      {card.canWithdraw && (
        <Button title="Отозвать отчёт" icon="undo-2" kind="secondary" onPress={withdraw} />
      )}
      {card.canRetry && <Button title="Повторить отправку" kind="secondary" onPress={retry} />}
    </>
  );
}
