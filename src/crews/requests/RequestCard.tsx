/*
 * Draws one request as a card with its lines, terms and files, followed by the actions that its
 * state allows. The inbox flags and the apply error for its id decide between accepting, booking
 * again, opening the record and rejecting. One hook holds the material picks for the whole card:
 * the matches under purchase lines, the choices after a failure and the earlier choices all edit
 * that map, and askToAccept receives it. A reason that is not null puts the card into rejecting
 * and hides the accept, open and reject buttons.
 */
import {router} from 'expo-router';
import {Fragment} from 'react';
import {ToRates} from '#/crews/rates/ToRates';
import {formatRub} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {applyError} from '#/team/owner/apply/outcomes';
import {receivedWithoutStock} from '#/team/owner/apply/request-terms';
import {inboxRow, usedText} from '#/team/owner/inbox/inbox-row';
import {storeAnswer} from '#/team/owner/inbox/stored-requests';
import {openProposals, proposalText} from '#/team/proposals/proposal';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {SoftChip} from '#/widgets/crews/SoftChip';
import type {Remark} from '#/widgets/forms/useRemarks';
import {askToAccept} from './ask-to-accept';
import {
  AS_CHOSEN_BEFORE,
  IN_CREW_REPORT,
  inboxFlags,
  missingRateNote,
  PROPOSALS_FIRST,
} from './inbox-card';
import type {ChoiceLine, Picks} from './material-choices';
import {candidatesOf, knownLines, newMaterialLines, offeredChoices} from './material-choices';
import {MaterialButtons} from './MaterialButtons';
import {MaterialChoices} from './MaterialChoices';
import {MaterialTerms} from './MaterialTerms';
import {RejectForm} from './RejectForm';
import {lineText, requestTitle} from './request-lines';
import {RequestFiles} from './RequestFiles';
import {ToCrewReport} from './ToCrewReport';
import type {RequestProps} from './useDecisions';
import {useMaterialPicks} from './useMaterialPicks';

type RequestCardProps = RequestProps & {
  /** The owner's live materials. */
  materials: readonly ListedMaterial[];
  /** Why it is rejected. */
  reason: Remark;
};

/** A request that waits for a decision, or was accepted and is not in the books yet. */
export function RequestCard({session, req, materials, reason, busy, run}: RequestCardProps) {
  const {known, choices, setChoices} = useMaterialPicks(req);
  const {pending, unsupported, editable, inReport, proposalsOpen} = inboxFlags(req);
  const supported = !unsupported;
  // Looked up only for a supported request that is no longer pending; otherwise this is false and
  // everything that hangs on a failure stays hidden.
  const failure = supported && !pending && applyError(req.id);
  const crew = req.brigade || 'Бригада';
  const missingRate = missingRateNote(req);

  // A purchase shows under each line what it is taken for.
  const meant = supported && req.kind !== 'purchase' ? knownLines(req, materials, known) : [];

  // The empty string counts as rejecting too: the reject button starts with write(''), and only
  // null means that the form is closed.
  const isRejecting = reason.text !== null;
  // Asks once more before anything is sent, quoting the reason the crew will see. The form is
  // closed last, so if the call throws, the typed reason is still there for another try.
  const askToReject = (text: string) =>
    askBeforeLoss('Отклонить запись?', `Бригада увидит причину: «${text}».`, 'Отклонить', () =>
      run(async () => {
        const {db, client, space} = session;
        // Where another record lacks this one's material, the owner is sent here no more.
        storeAnswer(db, await client.team.reject(space, req.id, text));
        reason.close();
      }),
    );

  // Which buttons show follows from the flags together. A pending request with open proposals
  // cannot be accepted from here: it gets «Открыть запись» as the primary button and «Отклонить».
  // Once it is accepted and has failed, the same place offers «Повторить проводку» and the opening
  // button turns secondary. A record that a crew report decides about gets the way to that report
  // in place of accepting.
  return (
    <Card>
      <Title>{requestTitle(req)}</Title>
      {supported ? (
        <>
          {receivedWithoutStock(req) && (
            <Muted>Примется «получено, без прихода» - на ваш склад и в деньги не войдёт.</Muted>
          )}
          <Muted>{req.note ? `${crew} · ${req.note}` : crew}</Muted>
          {pending && req.unaccepted_at && <SoftChip chip={inboxRow(req).chip} />}
          <RequestLines
            req={req}
            materials={materials}
            choices={choices}
            busy={busy}
            onChange={setChoices}
          />
          <MaterialTerms {...{session, req, busy, run}} />
          {missingRate && <ToRates crew={req.member_id} note={missingRate} />}
          {req.files.length > 0 && <RequestFiles session={session} files={req.files} busy={busy} />}
        </>
      ) : (
        <>
          <Muted>{crew}</Muted>
          <Body danger>{UPDATE_APP_TO_APPLY}</Body>
        </>
      )}
      {failure && <Body danger>{`Не проведено: ${failure.reason}`}</Body>}
      {failure && req.kind !== 'purchase' && (
        <MaterialChoices
          {...{req, materials, choices, busy}}
          lines={offeredChoices(req, materials, failure, choices)}
          purchaseId={failure.purchaseId}
          onChange={setChoices}
        />
      )}
      {pending && meant.length > 0 && (
        <>
          <Muted>{AS_CHOSEN_BEFORE}</Muted>
          <MaterialChoices
            {...{req, materials, choices, busy}}
            lines={meant}
            onChange={setChoices}
          />
        </>
      )}
      {pending && proposalsOpen && <Muted>{PROPOSALS_FIRST}</Muted>}
      {inReport && (
        <>
          <Muted>{IN_CREW_REPORT}</Muted>
          <ToCrewReport req={req} />
        </>
      )}
      {supported && !isRejecting && !inReport && !(pending && proposalsOpen) && (
        <Button
          title={pending ? 'Принять' : 'Повторить проводку'}
          disabled={busy}
          onPress={() => askToAccept(session, req, choices, run)}
        />
      )}
      {!isRejecting && (editable || failure || (pending && proposalsOpen)) && (
        <Button
          title={proposalsOpen || failure ? 'Открыть запись' : 'Изменить'}
          kind={proposalsOpen && !failure ? 'primary' : 'secondary'}
          onPress={() => router.push({pathname: '/team/inbox/[id]', params: {id: req.id}})}
        />
      )}
      {pending && !isRejecting && (
        <Button
          title="Отклонить"
          kind="secondary"
          disabled={busy}
          onPress={() => reason.write('')}
        />
      )}
      {isRejecting && <RejectForm busy={busy} reason={reason} onReject={askToReject} />}
    </Card>
  );
}

/**
 * Passed on whole from RequestLines to MaterialMatch, so both see the same picks and a change goes
 * straight to the card's hook.
 */
type Choosing = {
  materials: readonly ListedMaterial[];
  choices: Picks;
  busy: boolean;
  onChange: (choices: Picks) => void;
};

/**
 * Lists what the request contains in a fixed order: its lines with their matches, the open
 * proposals, the materials used and the total.
 */
function RequestLines({req, ...choosing}: Choosing & {req: OwnerRequest}) {
  // The payer and the total belong to purchases only. A null total is left out, whereas a zero one
  // is printed.
  const isPurchase = req.kind === 'purchase';
  // Only these lines get a match to choose; the others are plain text.
  const unmatched = newMaterialLines(req);
  return (
    <>
      {isPurchase && req.paid_by === 'member' && <Body bold>Оплатила бригада</Body>}
      {req.lines.map((line, index) => {
        const toMatch = unmatched.find(({key}) => key === index);
        return (
          <Fragment key={index}>
            <Muted>{lineText(req, line)}</Muted>
            {toMatch && <MaterialMatch line={toMatch} {...choosing} />}
          </Fragment>
        );
      })}
      {openProposals(req).map(proposal => (
        <Muted key={proposal.id}>{proposalText(proposal)}</Muted>
      ))}
      {req.materials?.map((material, index) => (
        <Muted key={index}>{usedText(material)}</Muted>
      ))}
      {isPurchase && req.total !== null && <Body>{`Итого ${formatRub(req.total)}`}</Body>}
    </>
  );
}

/**
 * A pick is optional here. Without one the caption tells the owner the default, a material of the
 * same name and unit or else a new one, and the buttons let him name a different material.
 */
function MaterialMatch({line, materials, choices, busy, onChange}: Choosing & {line: ChoiceLine}) {
  // Taking the key out of the map, not setting it to undefined, is what «Нет, добавить новый»
  // reports, and the default caption comes back with it.
  const {[line.key]: choice, ...others} = choices;
  // Stock is shown in the titles only when the candidates are namesakes, whose names would not
  // tell them apart.
  const candidates = candidatesOf(line, materials);
  return (
    <>
      {choice ? (
        <Body>{`В справочнике: ${materials.find(({id}) => id === choice.existing)?.name ?? ''}`}</Body>
      ) : (
        <Muted>{`«${line.name}»: возьмём из справочника с тем же названием и единицей, иначе добавим новый`}</Muted>
      )}
      <MaterialButtons
        materials={candidates.materials}
        withStock={candidates.areNamesakes}
        chosen={choice?.existing}
        busy={busy}
        onChoose={existing => onChange({...others, [line.key]: {existing}})}
      />
      {choice && (
        <Button
          title="Нет, добавить новый"
          kind="secondary"
          disabled={busy}
          onPress={() => onChange(others)}
        />
      )}
    </>
  );
}
