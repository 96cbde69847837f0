/*
 * Shows one shared object to a crew member: its names, the owner's works and materials, and the
 * member's own records for it. The object and the records come from the workspace database through
 * one query, and `useTeamLive` gives the function that refreshes them. The two entry buttons lead
 * to the draft form with the kind in the route. Work can be entered only when the object has
 * works, while a purchase is open even without a list of materials.
 */
import {router, Stack} from 'expo-router';
import {formatRub, inLine, kopecks} from '#/domain';
import type {SharedObjectView} from '#/server/formats/team/crews';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {listDrafts} from '#/team/member/drafts/free-drafts';
import {memberObject} from '#/team/member/mirror/member-objects';
import {worksOf} from '#/team/member/routing/work-lines';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import {TeamBadge} from '#/widgets/crews/owner-badges';
import {draftCards} from './DraftCard';

/** An object that its owner shares with the member's crew, and the member's records for it. */
export function MemberObjectScreen({space, object: objectId}: {space: string; object: string}) {
  const db = useWorkspaceDb();
  // The dependencies name both ids, so that moving to another object reads its data and not the
  // former one's.
  const [{object, drafts}] = useDbQuery(
    () => ({
      object: memberObject(db, space, objectId),
      drafts: listDrafts(db, {space, object_id: objectId}),
    }),
    [db, space, objectId],
  );
  const refresh = useTeamLive();
  // The foot button runs the same refresh as the pull gesture, but through `run`, so that it is
  // disabled and retitled while busy.
  const [busy, run] = useBusy();
  // This return has to stay below the hooks, which React needs to be called in the same order on
  // each render. The drafts are read by then but aren't shown here; the hint tells where to find
  // them.
  if (!object) {
    return (
      <EmptyScreen
        title="Объект недоступен"
        hint="Доступ к объекту закрыт. Ваши записи сохранены: «Объекты → Мои записи для бригад»."
      />
    );
  }

  const {name, space_name, brigade, address, view} = object;
  // Returns a handler for the given kind, so it is called while rendering and the route is pushed
  // on the press.
  const enter = (kind: string) => () => router.push(memberDraftRoute({space, objectId}, kind));
  return (
    <LongScreen
      onRefresh={refresh}
      rows={draftCards(drafts)}
      foot={
        <Button
          title={busy ? 'Обновляем…' : 'Обновить'}
          kind="secondary"
          disabled={busy}
          onPress={() => run(refresh)}
        />
      }
    >
      <Stack.Screen options={{title: name}} />
      <Card>
        <Title>{name}</Title>
        <Muted>{inLine(space_name, brigade && `бригада «${brigade}»`, address)}</Muted>
        <TeamBadge />
        <Muted>
          Записи уходят владельцу на проверку. Без связи они копятся на телефоне и отправятся сами.
        </Muted>
      </Card>
      <Button
        title="Внести работу"
        disabled={worksOf(object).length === 0}
        onPress={enter('work')}
      />
      <Button title="Внести закупку" kind="secondary" onPress={enter('purchase')} />
      <Card>
        {view ? <Lists view={view} /> : <Muted>Список работ загрузится при связи.</Muted>}
      </Card>
      <Title>Мои записи</Title>
      {drafts.length === 0 && <Muted>Записей пока нет.</Muted>}
    </LongScreen>
  );
}

/**
 * Needs a loaded view, which the caller checks. The price test is against null, so a work priced
 * at 0 still shows its price and one without a price shows just its name and unit.
 */
function Lists({view: {works, materials}}: {view: SharedObjectView}) {
  return (
    <>
      <Title>Работы</Title>
      {works.length === 0 && <Muted>Владелец ещё не добавил работы на объект.</Muted>}
      {works.map(({id, name, unit, price}) => (
        <Muted key={id}>{inLine(name, unit, price != null && formatRub(kopecks(price)))}</Muted>
      ))}
      {materials.length > 0 && <Title>Материалы</Title>}
      {materials.map(({id, name, unit}) => (
        <Muted key={id}>{inLine(name, unit)}</Muted>
      ))}
    </>
  );
}
