/*
 * Shows one crew's card and lets the owner change it. CrewScreen finds the row by id among the
 * rows of useOwnerTeam and hands it to Crew, which picks the cards by the row's kind; without a
 * row NoCrew explains why. The cards write nothing themselves: they call methods of the shared
 * team object, whose busy flag disables their buttons while one of these runs. Texts and ticks not
 * yet saved live in the cards and are guarded by useLossQuestion.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {StyleSheet, Text} from 'react-native';
import type {OwnerTeamView} from '#/crews/useOwnerTeam';
import {useOwnerTeam} from '#/crews/useOwnerTeam';
import {useTextOf} from '#/crews/useTextOf';
import {brigadeLetter} from '#/domain';
import {inviteLink} from '#/team/crews/codes';
import type {CrewRow, InviteRow} from '#/team/crews/crew-rows';
import {crewStatus, sameObjects} from '#/team/crews/crew-rows';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {useClosing} from '#/ui/hooks/useClosing';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useInFront} from '#/ui/navigation/useInFront';
import {type, usePalette} from '#/ui/theme';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {QrCode} from '#/widgets/qr/QrCode';
import {ColorPicker} from './ColorPicker';
import {ObjectAccess} from './ObjectAccess';
import {useWayToCrew} from './useWayToCrew';

/**
 * The row type can be narrowed: CodeCard takes InviteRow, so it can read the code and its expiry,
 * which it may do only under the kind check in Crew.
 */
type CrewProps<Row = CrewRow> = {team: OwnerTeamView; row: Row};

/**
 * Used both by the button of NoCrew and after a crew is revoked or an invite cancelled.
 */
const toCrews = () => leave('/brigade');

/** A crew at work, an open invite, or a crew whose access was taken away. */
export function CrewScreen({id}: {id: string}) {
  // The screen holds no copy of the crew. The row is looked up anew at each render, so a reload of
  // the team reaches the cards, and a row that drops out of the list turns the screen into NoCrew.
  const team = useOwnerTeam();
  // Without an account there is no team to load, so the screen gets no refresh handler at all.
  const refresh = useScreenRefresh(team.w.account === null ? undefined : team.load);
  // Crew is keyed by the id: if the route changes to another crew, its cards start afresh and
  // don't carry over a half-typed name or ticks.
  const row = team.rows.find(crew => crew.id === id);
  return (
    <Screen onRefresh={refresh}>
      {row ? <Crew key={id} team={team} row={row} /> : <NoCrew team={team} />}
    </Screen>
  );
}

function NoCrew({team: {loaded, loadError}}: {team: OwnerTeamView}) {
  // Until the list has loaded, a missing row proves nothing, so the text speaks of loading. A load
  // error goes before both texts, and the way back to the list is offered only once loaded.
  const notThere = loaded
    ? 'Бригада не найдена: возможно, приглашение уже принято или отменено.'
    : 'Загружаем...';
  return (
    <>
      <Card>
        <Muted>{loadError ? `Не удалось загрузить бригаду. ${loadError}` : notThere}</Muted>
      </Card>
      {loaded && <Button title="К списку бригад" kind="secondary" onPress={toCrews} />}
    </>
  );
}

function Crew({team, row}: CrewProps) {
  const isInFront = useInFront();
  const closing = useClosing();
  // The answer may come when its rates or its material are open.
  const gone = () => {
    // Asked when the answer arrives, not when the button was pressed: if another screen lies on
    // top by then, leaving would take the user away from it.
    if (!isInFront()) return;
    // Begun before the navigation, in the same order as in useWayToCrew.
    closing.begin();
    toCrews();
  };
  // A revoked crew can't be renamed, recoloured or given objects, but keeps its rates, terms and
  // material, since things may still be unsettled with it. An invite has the editing cards and its
  // code but no such sections yet. A member has both the editing cards and the sections.
  const isLive = row.kind !== 'revoked';
  return (
    <>
      <Card>
        <Title>{row.label}</Title>
        <Muted>{crewStatus(row)}</Muted>
        {isLive && <CrewName team={team} row={row} />}
      </Card>
      {isLive && <ColorCard team={team} row={row} />}
      {row.kind === 'invite' && <CodeCard team={team} row={row} />}
      {isLive && <AccessCard team={team} row={row} />}
      {row.kind !== 'invite' && <CrewSections id={row.id} />}
      {row.kind === 'member' && (
        <Button
          title="Отозвать доступ"
          kind="danger"
          disabled={team.busy}
          onPress={() => team.revoke(row, gone)}
        />
      )}
      {row.kind === 'invite' && (
        <Button
          title="Отменить приглашение"
          kind="secondary"
          disabled={team.busy}
          onPress={() => void team.cancelInvite(row, gone)}
        />
      )}
    </>
  );
}

function CrewName({team, row}: CrewProps) {
  const [name, setName] = useTextOf(row.label);
  // Blank text and blanks at the ends don't count as a change: with the label "Электрики", typing
  // "Электрики " shows no save button and raises no loss question, while "Электрики 2" does both.
  const isChanged = name.trim() !== '' && name.trim() !== row.label;
  useLossQuestion(isChanged);
  return (
    <>
      <Field label="Название" value={name} onChangeText={setName} />
      {isChanged && (
        <Button
          title="Сохранить название"
          kind="secondary"
          disabled={team.busy}
          onPress={() => void team.rename(row, name)}
        />
      )}
    </>
  );
}

/**
 * There is no save button here: a press on another colour is sent at once, and a press on the
 * present one sends nothing. The dots follow row.color, so the mark moves when the row does.
 */
function ColorCard({team, row}: CrewProps) {
  return (
    <Card>
      <Title>Цвет бригады</Title>
      <Muted>Им подкрашены объекты бригады на Главной и в списке.</Muted>
      <ColorPicker
        value={row.color}
        letter={brigadeLetter(row.label)}
        onChange={color => color !== row.color && void team.recolor(row, color)}
      />
    </Card>
  );
}

/**
 * The same code is given in three ways: as text that can be selected, as a QR that holds the link
 * made from it, and through sharing, which also gets the label and the expiry.
 */
function CodeCard({team, row}: CrewProps<InviteRow>) {
  const {ink} = usePalette();
  return (
    <Card>
      <Title>Код приглашения</Title>
      <Text selectable style={[type.screenTitle, styles.code, {color: ink}]}>
        {row.code}
      </Text>
      <QrCode value={inviteLink(row.code)} size={220} />
      <Muted>
        Покажите QR бригаде: «Ещё → Бригада → Присоединиться к чужой бригаде → Сканировать QR». Или
        отправьте код со ссылкой.
      </Muted>
      <Button
        title="Отправить код"
        disabled={team.busy}
        onPress={() => team.shareCode(row.label, row.code, row.expires_at)}
      />
    </Card>
  );
}

function AccessCard({team, row}: CrewProps) {
  // Null means that nothing has been touched, and then the ticks follow row.objects through
  // reloads. After the first toggle the list held here wins, until it is set back to null.
  const [ticked, setTicked] = useState<string[] | null>(null);
  const selected = ticked ?? row.objects;
  // Compared with the saved list rather than with null, so ticking an object off and on again
  // takes the save button away.
  const isChanged = !sameObjects(selected, row.objects);
  useLossQuestion(isChanged);
  const openCrew = useWayToCrew();
  // The two kinds are saved in different ways. An invite is issued anew with another code, needs
  // at least one object, and openCrew then replaces this card with another. A member's scope is
  // changed in place and may be empty, which leaves the crew with no objects; its callback drops
  // the ticks, so the card follows the row again.
  const isInvite = row.kind === 'invite';
  return (
    <Card>
      <Title>Доступ к объектам</Title>
      <Muted>
        {isInvite
          ? 'Если поменять объекты до входа бригады, старый код перестанет работать и придёт новый.'
          : 'Бригада видит только отмеченные объекты: без ваших денег и цен.'}
      </Muted>
      <ObjectAccess objects={team.objects} selected={selected} onChange={setTicked} />
      {isChanged && isInvite && (
        <Button
          title="Сохранить и выдать новый код"
          disabled={team.busy || selected.length === 0}
          onPress={() => void team.reissueInvite(row, selected, openCrew)}
        />
      )}
      {isChanged && !isInvite && (
        <Button
          title="Сохранить доступ"
          disabled={team.busy}
          onPress={() => void team.setScope(row, selected, () => setTicked(null))}
        />
      )}
    </Card>
  );
}

function CrewSections({id}: {id: string}) {
  // Returns a handler for a section, not the result of opening it. The section becomes part of the
  // path, so its name must match a route under /crew/[id].
  const opener = (section: 'rates' | 'terms' | 'material') => () =>
    router.push({pathname: `/crew/[id]/${section}`, params: {id}});
  return (
    <>
      <Button title="Расценки бригады" kind="secondary" onPress={opener('rates')} />
      <Button title="Условия по материалам" kind="secondary" onPress={opener('terms')} />

      <Button title="Материал у бригады" kind="secondary" onPress={opener('material')} />
    </>
  );
}

const styles = StyleSheet.create({
  code: {textAlign: 'center'},
});
