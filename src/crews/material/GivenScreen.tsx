/*
 * Shows a crew member the customer's material on one object and lets him answer for it: confirm or
 * dispute what is on its way, and send back what lies there. One query reads the whole state, and
 * the cards draw from it and write through the handover functions, all started by the same run.
 * Receiving and disputing are given the server client, while a return is queued in the database
 * first and a sync is requested afterwards. Which buttons appear depends on two separate rights
 * taken from the link to the crew.
 */
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {formatQty, parseQty, qtyWithUnit} from '#/domain';
import {brigadeLink, isActiveLink, worksFor} from '#/ledger/crews/links';
import type {MemberHandover} from '#/ledger/crews/member-handovers';
import {memberHandovers, memberReturns, pendingHandovers} from '#/ledger/crews/member-handovers';
import {memberBackgroundClient} from '#/server/clients';
import {requestMemberSync} from '#/team/hosts/team-sync';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import type {GivenMaterial} from '#/team/member/handovers/given';
import {memberGiven} from '#/team/member/handovers/given';
import {linesText} from '#/team/member/handovers/given-materials';
import {
  createReturnQueued,
  disputeHandover,
  receiveHandover,
} from '#/team/member/handovers/sync-handovers';
import type {RunBusy} from '#/ui/hooks/useBusy';
import {useBusy} from '#/ui/hooks/useBusy';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {LongScreen} from '#/ui/kit/LongScreen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, Muted, Title, Warning} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import type {Remark} from '#/widgets/forms/useRemarks';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {ObjectName} from '#/widgets/places/ObjectName';
import {finishedLine, rejectedLine, returnStatusLine, stockLine, transitLine} from './given-texts';

/**
 * Without a link both rights are false, yet the lists are still read, so the screen stays
 * readable. The rights differ: answering asks whether he works for the link's space, returning
 * asks whether the link itself is active.
 */
function readGiven(db: Database, objectId: string) {
  const link = brigadeLink(db, objectId);
  return {
    /** Without access he can still read how he was settled with. */
    mayAnswer: link !== null && worksFor(db, link.space),
    mayReturn: link !== null && isActiveLink(link),
    inTransit: pendingHandovers(db, objectId),
    finished: memberHandovers(db, objectId).filter(({status}) => status !== 'sent'),
    given: memberGiven(db, objectId),
    returns: memberReturns(db, objectId),
  };
}

/** On a crew member's phone: what the owner hands over on this object, and what goes back to him. */
export function GivenScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  // The object id is a dependency, so showing another object reads everything anew.
  const [data] = useDbQuery(() => readGiven(db, id), [db, id]);
  const {inTransit, finished, given, returns, mayAnswer, mayReturn} = data;
  // Drafts of disputes are kept here by handover id, not inside the cards, so each card gets only
  // its own remark.
  const dispute = useRemarks(inTransit.map(handover => handover.id));
  // One run serves all the cards, so a receipt, a dispute and a return go through the same busy
  // state instead of one per card.
  const [, run] = useBusy();
  const refresh = useScreenRefresh();
  useTeamLive();

  // Returns must come first: their heading is the last child of LongScreen, so it belongs to the
  // first rows. Finished handovers follow without a heading.
  const rows = [
    ...returns.map(back => (
      <SpacedRow key={back.id}>
        <Card>
          <Body>{linesText(back.parsed)}</Body>
          <Muted>{returnStatusLine(back)}</Muted>
        </Card>
      </SpacedRow>
    )),
    ...finished.map(handover => (
      <SpacedRow key={handover.id}>
        <Muted>{finishedLine(handover)}</Muted>
      </SpacedRow>
    )),
  ];
  return (
    <LongScreen rows={rows} onRefresh={refresh}>
      <ObjectName id={id} />
      <Card>
        <Title>Материал от заказчика</Title>
        <Muted>
          Заказчик выдаёт свой материал на этот объект. Для вас он давальческий: 0&nbsp;₽, не
          компенсируется и в долг не идёт. Списывайте его как обычно - заказчик увидит списание по
          своему материалу.
        </Muted>
      </Card>
      {inTransit.length > 0 && <Title>В пути</Title>}
      {inTransit.map(handover => (
        <TransitCard
          key={handover.id}
          dispute={dispute(handover.id)}
          {...{handover, run, mayAnswer}}
        />
      ))}
      <Title>На объекте</Title>
      {given.length === 0 && <Muted>Полученного от заказчика материала нет.</Muted>}
      {given.map(material => (
        <MaterialCard
          key={material.material_id}
          objectId={id}
          material={material}
          run={run}
          mayReturn={mayReturn}
        />
      ))}
      {returns.length > 0 && <Title>Возвраты</Title>}
    </LongScreen>
  );
}

/**
 * The remark is handed in by the screen, which holds one for each handover in transit.
 */
type TransitCardProps = {
  handover: MemberHandover;
  run: RunBusy;
  dispute: Remark;
  mayAnswer: boolean;
};

/**
 * The remark's text has two empty states: null means the dispute field is closed, and an empty
 * string means it is open with nothing typed. Pressing the dispute button writes '' and so opens
 * the field; closing the remark brings the button back.
 */
function TransitCard({handover, run, dispute, mayAnswer}: TransitCardProps) {
  const db = useWorkspaceDb();
  const {id, parsed} = handover;
  // Only the handover's id is passed, with no lines or quantities, so a receipt can't be partial.
  // Anything that doesn't match has to go through the dispute.
  const receive = () => receiveHandover(db, memberBackgroundClient().team, id, seedDeps);
  // The field closes only after the dispute has gone through. If that call throws, close is not
  // reached and the written note stays for another try.
  async function send(note: string) {
    await disputeHandover(db, memberBackgroundClient().team, id, note, seedDeps);
    dispute.close();
  }
  return (
    <Card>
      {parsed.map(({name, qty, unit}, line) => (
        <Body key={line}>{`${name} - ${qtyWithUnit(qty, unit)}`}</Body>
      ))}
      {handover.note ? <Muted>{handover.note}</Muted> : null}
      <Muted>{transitLine(handover)}</Muted>
      {mayAnswer && (
        <>
          <Button title="Получил всё" onPress={() => run(receive)} />
          {dispute.text !== null ? (
            <>
              <Field
                label="Что не так (заказчик увидит)"
                value={dispute.text}
                onChangeText={dispute.write}
              />
              <Button
                title="Отправить «Не получил»"
                kind="secondary"
                onPress={() => run(() => send(dispute.text!))}
              />
            </>
          ) : (
            <Button
              title="Не получил / не всё"
              kind="secondary"
              onPress={() => dispute.write('')}
            />
          )}
          <Muted>
            «Получил» - только при связи и только целиком. Не сошлось - «Не получил»: заказчик
            отменит и выдаст заново.
          </Muted>
        </>
      )}
    </Card>
  );
}

type MaterialCardProps = {
  objectId: string;
  material: GivenMaterial;
  run: RunBusy;
  mayReturn: boolean;
};

/**
 * The return form appears only if the link is active and something lies here. Otherwise the card
 * is read-only, but it still shows the stock and the rejected write-offs.
 */
function MaterialCard({objectId, material, run, mayReturn}: MaterialCardProps) {
  const db = useWorkspaceDb();
  // Kept per card, so quantities typed for different materials don't mix and each return carries
  // one line.
  const [qty, setQty] = useState('');
  // Anything but blanks in the field counts as input that could be lost.
  useLossQuestion(qty.trim() !== '');
  const {material_id, name, unit, here, rejected_writeoffs} = material;
  // The order matters: the return is stored first, the field is cleared only if that succeeded,
  // and the sync is asked for last, when there is something to send. When parseQty yields null,
  // the quantity goes on as 0.
  async function giveBack() {
    const lines = [{material_id, qty: parseQty(qty) ?? 0}];
    await createReturnQueued(db, {object_id: objectId, lines}, seedDeps);
    setQty('');
    requestMemberSync();
  }
  return (
    <Card>
      <Body bold>{name}</Body>
      <Muted>{stockLine(material)}</Muted>
      <Warning text={rejected_writeoffs > 0 && rejectedLine(material)} />
      {mayReturn && here > 0 && (
        <>
          <Field
            label={`Вернуть заказчику, ${unit} (не больше ${formatQty(here)})`}
            value={qty}
            onChangeText={setQty}
            parse={parseQty}
          />
          <Button title="Вернуть" kind="secondary" onPress={() => run(giveBack)} />
        </>
      )}
    </Card>
  );
}
