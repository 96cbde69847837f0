/*
 * Gathers all that the owner can see and do about one crew request. The flags of the request
 * decide which cards appear, while the typed corrections, the material picks and the remarks are
 * held here and handed down. Decisions go through one shared runner, whose busy state disables the
 * buttons of the whole card. Corrections have to be saved or undone before the request can be
 * accepted or rejected.
 */
import {seedDeps} from '#/db/app-db';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {OwnerRequest, ProposalLine} from '#/server/formats/team/requests';
import {refreshTeamNow} from '#/team/hosts/team-sync';
import {applyError, isUnposted} from '#/team/owner/apply/outcomes';
import type {ProposalDecision} from '#/team/proposals/accept';
import {acceptProposal} from '#/team/proposals/accept';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import type {Remark} from '#/widgets/forms/useRemarks';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {askToAccept} from './ask-to-accept';
import {CorrectionCard} from './CorrectionCard';
import {editBody} from './edit-form';
import {AS_CHOSEN_BEFORE, inboxFlags, PROPOSALS_FIRST, undoTexts} from './inbox-card';
import {InboxHead} from './InboxHead';
import {LinesCard, useEditForm} from './LinesCard';
import {knownLines, offeredChoices} from './material-choices';
import {MaterialChoices} from './MaterialChoices';
import type {OwnerSession} from './owner-session';
import {fetchInbox} from './owner-session';
import {ProposalsCard} from './ProposalsCard';
import {RejectForm} from './RejectForm';
import {RequestFiles} from './RequestFiles';
import {ToCrewReport} from './ToCrewReport';
import {UndoCard} from './UndoCard';
import {useDecisions} from './useDecisions';
import {useMaterialPicks} from './useMaterialPicks';

type InboxCardProps = {session: OwnerSession; req: OwnerRequest};

/** One request with all that the owner can decide on it. */
export function InboxCard({session, req}: InboxCardProps) {
  const {db, space} = session;
  const {team} = session.client;
  const {busy, run} = useDecisions(() => fetchInbox(session));
  const edit = useEditForm(req);
  const {pending, unsupported, postable, undoable} = inboxFlags(req);
  // One remark is in play at a time: the text of a rejection while the request waits, and
  // otherwise the answer given on the undo card.
  const remark = useRemarks([pending ? 'reject' : 'keep']);
  const reason = remark('reject');
  const {known, choices, setChoices} = useMaterialPicks(req);
  const [materials] = useDbQuery(() => nameableMaterials(db), [db], {still: true});
  const choosing = {req, materials, choices, busy, onChange: setChoices};
  // Earlier picks are shown only while the lines can still be edited; an empty list hides their
  // card.
  const meant = edit.editable ? knownLines(req, materials, known) : [];
  const undo = undoTexts(req);
  // False unless the request is still unposted, so an error left from an earlier try is not shown
  // once it is in the books.
  const failure = isUnposted(req) && applyError(req.id);

  // The body is built before the runner starts, so if that throws, attempt gets the error and
  // nothing is sent. The form is marked as saved only after the server has taken the edit; a
  // failed call leaves it changed.
  const save = () =>
    attempt(() => {
      const body = editBody(db, req, edit.form);
      run(() => team.ownerEdit(space, req.id, body).then(edit.saved));
    });
  // Serves both the first acceptance and the later posting of an accepted request, each time with
  // the current picks.
  const accept = () => askToAccept(session, req, choices, run);
  // Outside the exclusive pass: it waits for a pass of its own.
  const takeProposal = (proposal: ProposalLine, decision: ProposalDecision) =>
    run(() => acceptProposal(db, team, space, req, proposal, decision, seedDeps, refreshTeamNow));
  const askToRejectProposal = ({id, name}: ProposalLine) =>
    appAlert(
      'Отклонить строку?',
      `Бригада увидит, что «${name}» не добавлена. Остальная запись ждёт приёмки.`,
      [
        {text: 'Нет', style: 'cancel'},
        {
          text: 'Отклонить строку',
          style: 'destructive',
          // Sends the owner's revision along with the refusal; a request that has none yet goes as
          // revision 0.
          onPress: () => run(() => team.proposalReject(space, req.id, id, req.owner_rev ?? 0)),
        },
      ],
    );

  // The verdict is withheld while the form differs from the request, so the owner can't accept the
  // stored lines believing that his unsaved numbers are in them.
  return (
    <>
      <InboxHead {...{session, req, busy, run}} />
      <ProposalsCard
        db={db}
        req={req}
        busy={busy}
        editable={pending && !unsupported}
        onAccept={takeProposal}
        onReject={askToRejectProposal}
      />
      {undo && <UndoCard {...{session, req, busy, run}} texts={undo} answer={remark('keep')} />}
      {undoable && <CorrectionCard {...{session, req, busy, run}} />}
      <LinesCard req={req} edit={edit} busy={busy} onSave={save} />
      {req.files.length > 0 && <RequestFiles session={session} files={req.files} busy={busy} />}
      {meant.length > 0 && (
        <Card>
          <Muted>{AS_CHOSEN_BEFORE}</Muted>
          <MaterialChoices {...choosing} lines={meant} />
        </Card>
      )}
      {pending && !edit.changed && (
        <Verdict
          req={req}
          busy={busy}
          reason={reason}
          onAccept={accept}
          onReject={text => run(() => team.reject(space, req.id, text).then(reason.close))}
        />
      )}
      {failure && (
        <Card>
          <Body danger>{`Принято, не проведено: ${failure.reason}`}</Body>
          <MaterialChoices
            {...choosing}
            lines={offeredChoices(req, materials, failure, choices)}
            purchaseId={failure.purchaseId}
          />
        </Card>
      )}
      {postable && <Button title="Провести" disabled={busy} onPress={accept} />}
    </>
  );
}

type VerdictProps = {
  req: OwnerRequest;
  busy: boolean;
  /**
   * Its text is null while the rejection form is closed.
   */
  reason: Remark;
  onAccept: () => void;
  onReject: (reason: string) => void;
};

/**
 * Switches between the rejection form and the buttons. A request that belongs to a crew report
 * gets a way to that report instead of acceptance, and open proposals block acceptance but not
 * rejection.
 */
function Verdict({req, busy, reason, onAccept, onReject}: VerdictProps) {
  const {unsupported, proposalsOpen, inReport} = inboxFlags(req);
  // Compared with null, since the reject button opens the form by writing an empty string; a plain
  // truth test would keep it closed until something was typed.
  return reason.text !== null ? (
    <Card>
      <RejectForm busy={busy} reason={reason} onReject={onReject} />
    </Card>
  ) : (
    <>
      {inReport && <ToCrewReport req={req} />}
      {!unsupported && !inReport && (
        <Button title="Принять" disabled={busy || proposalsOpen} onPress={onAccept} />
      )}
      {proposalsOpen && <Muted>{PROPOSALS_FIRST}</Muted>}
      <Button title="Отклонить" kind="secondary" disabled={busy} onPress={() => reason.write('')} />
    </>
  );
}
