/*
 * Shows the material between the owner and one crew: a card for giving, the balances it holds, and
 * the history of handovers and returns. All data and actions come from the model of
 * useCrewMaterial, which is passed down to the cards. Its pressed field holds a text such as
 * "accept:id", by which a card knows that its own button is at work, while team.busy disables the
 * other actions too. Taking back goes through an alert first, and refusing a return through a
 * field for the reason.
 */
import {router} from 'expo-router';
import type {ReactNode} from 'react';
import {formatDate, localDay} from '#/domain';
import type {GivenSummaryLine} from '#/ledger/crews/reserve';
import type {Handover} from '#/team/owner/handovers/handover-rows';
import {handoverText} from '#/team/owner/handovers/handover-rows';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Screen} from '#/ui/kit/Screen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Body, Muted, Title} from '#/ui/kit/Text';
import type {Remark} from '#/widgets/forms/useRemarks';
import {useRemarks} from '#/widgets/forms/useRemarks';
import {
  balanceLine,
  cancelTitle,
  isPerhapsUsed,
  otherWarehouse,
  returnText,
  serverLine,
  takeBackText,
} from './crew-material';
import {GiveCard} from './GiveCard';
import type {CrewMaterial} from './useCrewMaterial';
import {useCrewMaterial} from './useCrewMaterial';

/** What the owner gives one crew, what the crew holds, and what it gives back. */
export function CrewMaterialScreen({id}: {id: string}) {
  const model = useCrewMaterial(id);
  const {team, crew, enabled, summary, handovers} = model;
  // Returns that the crew has sent and the owner hasn't answered. Only these get the buttons to
  // accept or refuse, and a reason is kept only for them.
  const undecided = handovers
    .filter(({kind, status}) => kind === 'return' && status === 'sent')
    .map(({id: back}) => back);
  // Reasons are held here by the handover's id and not in the cards, so they don't depend on a row
  // of the long list staying mounted.
  const refusal = useRemarks(undecided);
  // Stands below the hooks, since returning before them would change their order once the crew has
  // loaded.
  if (!crew) return <NoCrew team={team} />;

  // The history is passed as rows, apart from the children, which hold all that comes before it.
  const rows = handovers.map(handover => (
    <SpacedRow key={handover.id}>
      <HandoverCard model={model} handover={handover}>
        {undecided.includes(handover.id) && (
          <ReturnDecision back={handover} model={model} refusal={refusal(handover.id)} />
        )}
      </HandoverCard>
    </SpacedRow>
  ));
  // Chosen by the switch alone, but shown whenever the giving card isn't: with giving enabled, a
  // revoked crew or an open invite gets the first text.
  const whyNot = enabled
    ? 'Передать можно бригаде с открытым доступом.'
    : 'Передача материала бригадам не включена.';
  // The hint about crews that are gone is for a member's card only. Balances are keyed by object
  // and material together, as the same material may lie at two objects.
  return (
    <LongScreen rows={rows} onRefresh={model.refresh}>
      <Card>
        <Title>{`Материал у бригады «${crew.label}»`}</Title>
        <Muted>
          Выданное остаётся в вашем учёте на объекте бригады. В расход оно попадёт только списанием
          бригады - один раз, по вашей средней цене (давальческое вашего заказчика - 0&nbsp;₽). Сами
          вы списываете и перемещаете только «на объекте − у бригады».
        </Muted>
      </Card>
      {crew.kind === 'member' && <LeftWithGone crews={model.goneHolders} />}
      {enabled && team.space && crew.kind === 'member' ? (
        <GiveCard crew={crew} model={model} />
      ) : (
        <Muted>{whyNot}</Muted>
      )}
      <Title>Остатки у бригады</Title>
      {summary.length === 0 && <Muted>Пока ничего не передано.</Muted>}
      {summary.map(line => (
        <BalanceCard key={`${line.object_id}:${line.material_id}`} model={model} line={line} />
      ))}
      <Title>Передачи и возвраты</Title>
      {handovers.length === 0 && <Muted>Передач пока нет.</Muted>}
    </LongScreen>
  );
}

/**
 * Takes only the team, as there is no crew to show material for. An error goes before the other
 * texts, and pulling down calls load directly.
 */
function NoCrew({team: {loaded, loadError, load}}: Pick<CrewMaterial, 'team'>) {
  const notThere = loaded ? 'Бригада не найдена.' : 'Загружаем...';
  return (
    <Screen onRefresh={load}>
      <Card>
        <Muted>{loadError ? `Не удалось загрузить бригаду. ${loadError}` : notThere}</Muted>
      </Card>
    </Screen>
  );
}

/** Who joins again with another account is a stranger, and what he holds stands on the card of the old crew. */
function LeftWithGone({crews}: {crews: CrewMaterial['goneHolders']}) {
  if (crews.length === 0) return null;
  return (
    <Card>
      <Body>Ваш материал числится за бригадой с отозванным доступом: заберите остаток там.</Body>
      {crews.map(({id, label}) => (
        <Button
          key={id}
          title={`Остаток у «${label}»`}
          kind="secondary"
          onPress={() => router.push({pathname: '/crew/[id]/material', params: {id}})}
        />
      ))}
    </Card>
  );
}

/**
 * A card stands for one material at one object, yet its button takes back everything that the crew
 * holds at that object.
 */
function BalanceCard({model, line}: {model: CrewMaterial; line: GivenSummaryLine}) {
  const {team, pressed, balances} = model;
  const {name, object_id, balance} = line;
  // All lines of this object with something left. If the object has cable 10, pipe 0 and screws 5,
  // the button on the cable's card takes the cable and the screws, and the pipe is left out of the
  // question.
  const held = model.summary.filter(other => other.object_id === object_id && other.balance > 0);
  // Passed to the model and called by it with the balances to show, so the question rests on the
  // rows given then and not on those of the render.
  const askToTakeBack = (rows: CrewMaterial['balances']) => {
    // If some of it may have been used without being written off, the alert gets one more sentence
    // and a third button, which takes back with isUsed; otherwise plain taking is the only choice.
    const mayBeUsed = isPerhapsUsed(team.w.db, held);
    const used = 'Если бригада что-то израсходовала и не списала, нажмите «Забрать и списать».';
    const writeOff = () => model.takeBack(object_id, {isUsed: true});
    appAlert(
      'Забрать всё с объекта?',
      [takeBackText(held, rows), ...(mayBeUsed ? [used] : [])].join('\n'),
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Забрать', onPress: () => model.takeBack(object_id)},
        ...(mayBeUsed ? [{text: 'Забрать и списать', onPress: writeOff}] : []),
      ],
    );
  };
  // The pressed key names the object and not the material, so while taking runs, the cards of that
  // object that have a balance all show the progress title.
  return (
    <Card>
      <Body bold>{`${name} · ${team.objectName(object_id)}`}</Body>
      <Body>{balanceLine(line)}</Body>
      {balance > 0 && team.space && (
        <Button
          title={pressed === `take:${object_id}` ? 'Забираем...' : 'Забрать остаток'}
          kind="secondary"
          disabled={team.busy}
          onPress={() => model.askToTakeBack(object_id, askToTakeBack)}
        />
      )}
      <Muted>{serverLine(balances, line)}</Muted>
    </Card>
  );
}

type HandoverCardProps = {model: CrewMaterial; handover: Handover; children: ReactNode};

function HandoverCard({model, handover, children}: HandoverCardProps) {
  const {team, pressed} = model;
  const {id, object_id, created_at} = handover;
  // Gives the button its title and decides whether there is one: an empty result means that this
  // handover offers no cancelling.
  const cancel = cancelTitle(handover);
  // The query depends on the handover as well as on the database, so a changed handover is looked
  // up again.
  const [elsewhere] = useDbQuery(() => otherWarehouse(team.w.db, handover), [team.w.db, handover]);
  return (
    <Card>
      <Body>{handoverText(handover)}</Body>
      <Muted>{`${team.objectName(object_id)} · ${formatDate(localDay(created_at))}`}</Muted>
      {elsewhere && <Muted>{elsewhere}</Muted>}
      {cancel && (
        <Button
          title={pressed === `cancel:${id}` ? 'Отменяем...' : cancel}
          kind="secondary"
          disabled={team.busy}
          onPress={() => model.cancel(id)}
        />
      )}
      {children}
    </Card>
  );
}

type ReturnDecisionProps = {back: Handover; model: CrewMaterial; refusal: Remark};

/**
 * Refusing takes two steps: the first press opens a field for the reason, and the second sends it.
 * Accepting takes one press and stays possible while the field is open.
 */
function ReturnDecision({back, model, refusal}: ReturnDecisionProps) {
  const {team, pressed} = model;
  const {id} = back;
  const {db} = team.w;
  const [goesTo] = useDbQuery(() => returnText(db, back), [db, back]);
  // Null means that the field is closed and '' that it is open and empty, so it must be compared
  // with null: a plain truth test would hide the field as soon as it was opened or cleared. The
  // model gets refusal.close along with the text, so that the field can be shut from there.
  const {text} = refusal;
  return (
    <>
      <Muted>{goesTo}</Muted>
      <Button
        title={pressed === `accept:${id}` ? 'Принимаем...' : 'Принять возврат'}
        disabled={team.busy}
        onPress={() => model.accept(id)}
      />
      {text !== null ? (
        <>
          <Field label="Причина" value={text} onChangeText={refusal.write} />
          <Button
            title={pressed === `reject:${id}` ? 'Отправляем...' : 'Отправить «Не получил»'}
            kind="secondary"
            disabled={team.busy}
            onPress={() => model.reject(id, text, refusal.close)}
          />
        </>
      ) : (
        <Button title="Не получил" kind="secondary" onPress={() => refusal.write('')} />
      )}
    </>
  );
}
