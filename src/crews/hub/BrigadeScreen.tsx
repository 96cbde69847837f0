/*
 * Brings together the two sides of crew work: the crews the user owns and those he has joined.
 * Without an account only the joined crews and the form for a code are shown; with one, the
 * owner's list, his name, the cabinet link and the same form, folded away, are added. The owner's
 * data comes from a single useOwnerTeam call, and OwnCrews and the name card work on that shared
 * view. The crews he has joined are read by MemberBrigades itself.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {PC_CABINET_LINK} from '#/account/cabinet/cabinet-view';
import {MemberJoin} from '#/crews/joining/MemberJoin';
import type {OwnerTeamView} from '#/crews/useOwnerTeam';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {formatDate} from '#/domain';
import type {CrewRow} from '#/team/crews/crew-rows';
import {liveCrews, MAX_BRIGADES} from '#/team/crews/crew-rows';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Collapsible} from '#/ui/kit/Collapsible';
import {ListItem} from '#/ui/kit/ListItem';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {MemberBrigades} from './MemberBrigades';
import {OwnerNameCard} from './OwnerNameCard';

const CABINET_ROW = {
  icon: 'monitor',
  title: PC_CABINET_LINK,
  hint: 'вход с компьютера, компьютеры с доступом',
  onPress: () => router.push('/account'),
} as const;

/** The owner's crews, and the crews in which he works himself. */
export function BrigadeScreen() {
  // The hooks stand above the branch on the account, since React needs them called in the same
  // order at each render.
  const team = useOwnerTeam();
  const refreshTeam = useTeamLive();
  // Signing in puts the form in another place, and the typed code goes with it.
  const [code, setCode] = useState('');
  // Both places of MemberJoin get this same pair: it reports each change of the text here, and the
  // form mounted after signing in starts from it.
  const join = {initialCode: code, onCodeChange: setCode};

  // Pulling to refresh here doesn't call team.load, as there is no account whose team could be
  // loaded.
  if (team.w.account === null) {
    return (
      <Screen onRefresh={refreshTeam}>
        <MemberBrigades />
        <MemberJoin {...join} />
        <Muted>Свою бригаду можно создать здесь после входа в аккаунт.</Muted>
      </Screen>
    );
  }
  // The list is loaded only after refreshTeam has finished, not beside it. The folded form starts
  // open if a code is already typed, so a user who signed in halfway through joining finds his
  // code in sight.
  return (
    <Screen onRefresh={() => refreshTeam().then(team.load)}>
      <OwnCrews team={team} />
      <OwnerNameCard
        value={team.ownerName}
        busy={team.busy}
        onSave={(name, done) => void team.saveOwnerName(name, done)}
      />
      <MenuGroup rows={[CABINET_ROW]} />
      <MemberBrigades />
      <Collapsible
        title="Присоединиться к чужой бригаде"
        subtitle="по коду приглашения"
        initiallyOpen={code !== ''}
      >
        <MemberJoin {...join} />
      </Collapsible>
      <Button
        title="Обновить"
        kind="secondary"
        disabled={team.busy}
        onPress={() => void team.load()}
      />
    </Screen>
  );
}

/**
 * Lists the live crews in a card and the revoked ones below the buttons. Rows from an earlier load
 * can stand beside a load error, and then loadedOn tells how old they are.
 */
function OwnCrews({team}: {team: OwnerTeamView}) {
  const {rows, objects, objectName, busy, loaded, loadedOn, loadError} = team;
  const live = liveCrews(rows);
  // Before loading, the slots aren't taken as a sign that all places are used.
  const isFull = loaded && team.slots === 0;
  // An invite shows that it is waiting, whatever its objects are. For other rows the names are
  // joined: two objects give "Дом, Дача", while an empty list gives an empty string, which ||
  // turns into the words for no objects.
  const subtitle = (row: CrewRow) =>
    row.kind === 'invite'
      ? 'ждёт входа по коду'
      : row.objects.map(objectName).join(', ') || 'объекты не выбраны';
  // A new crew can't be started while something is running, after a failed load, without objects
  // or with all places taken. The forms behind the button need at least one object, so without any
  // it would lead to a dead end.
  return (
    <>
      <Card>
        <Title>Бригады</Title>
        {loadError && <Body danger>{`Не удалось обновить список. ${loadError}`}</Body>}
        {loadError && loadedOn && <Muted>{`Загружен ${formatDate(loadedOn)}.`}</Muted>}
        {objects.length === 0 && (
          <Muted>
            Объекты появятся здесь после синхронизации с кабинетом на ПК. Если объектов нет -
            создайте первый.
          </Muted>
        )}
        {loaded && live.length === 0 && (
          <Muted>{`Бригад пока нет. Можно добавить до ${MAX_BRIGADES}.`}</Muted>
        )}
        {live.map(row => (
          <CrewItem key={row.id} row={row} title={row.label} subtitle={subtitle(row)} />
        ))}
      </Card>
      {/* What a revoked crew is owed is paid there, too. */}
      {rows.length > 0 && (
        <Button
          title="Отчёты бригад и долг"
          kind="secondary"
          onPress={() => router.push('/team/reports')}
        />
      )}
      <Button
        title="+ Создать бригаду"
        disabled={busy || loadError !== null || objects.length === 0 || isFull}
        onPress={() => router.push('/crew/new')}
      />
      {team.ownerName === null && (
        <Muted>
          Перед приглашением задайте «Имя для бригады» ниже - работник увидит, от кого приглашение.
        </Muted>
      )}
      {isFull && <Muted>{`Добавлено ${MAX_BRIGADES} бригады из ${MAX_BRIGADES}.`}</Muted>}
      {rows
        .filter(row => row.kind === 'revoked')
        .map(row => (
          <CrewItem key={row.id} row={row} title={`${row.label} (доступ отозван)`} />
        ))}
    </>
  );
}

/**
 * Whatever isn't the row goes on to ListItem, so a revoked crew, which is given no subtitle, has
 * none. Live and revoked rows open the same card, which sorts out the kinds itself, and zero
 * pending shows no count.
 */
function CrewItem({row, ...texts}: {row: CrewRow; title: string; subtitle?: string}) {
  return (
    <ListItem
      {...texts}
      right={row.pending > 0 ? `ждут: ${row.pending}` : null}
      onPress={() => router.push({pathname: '/crew/[id]', params: {id: row.id}})}
    />
  );
}
