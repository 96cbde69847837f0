/*
 * Reads the card of one object by its id and shows it, or an empty screen when there is none.
 * `ObjectCard` passes that one reading to the blocks above the feed, to the menu below it and to
 * the tiles. The counts of crew requests come from a hook of their own and are refreshed along
 * with the link statuses. A crew member's `refusal` takes away the dictation button and the tiles
 * that would record work or material.
 */
import {router} from 'expo-router';
import {useRequestCounts} from '#/crews/requests/useRequestCounts';
import {FeedDays} from '#/entry/feed/FeedDays';
import {CrewCards} from '#/entry/object/crews/OwnerBlocks';
import type {MemberSide} from '#/entry/object/crews/crew-data';
import {TwinCard} from '#/entry/object/crews/TwinCard';
import {useLinkStatuses} from '#/reports/sending/useLinkStatuses';
import {useTeamLive} from '#/team/hosts/useTeamLive';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Fab} from '#/ui/kit/Fab';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted, Title} from '#/ui/kit/Text';
import type {RoutePath} from '#/ui/navigation/route-path';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {LyingMaterial} from './LyingMaterial';
import {MoneyCard} from './MoneyCard';
import type {ObjectCardData} from './object-card-data';
import {readObjectCard} from './object-card-data';
import {UnfinishedCards} from './UnfinishedCards';
import {useObjectMenu} from './useObjectMenu';

export function ObjectScreen({id}: {id: string}) {
  const db = useWorkspaceDb();
  // The date is made inside the query, so a later reading takes the day it runs on. Among the
  // dependencies a new Date would differ at each render.
  const [data] = useDbQuery(() => readObjectCard(db, id, new Date()), [db, id]);
  return data ? (
    <ObjectCard data={data} />
  ) : (
    <EmptyScreen title="Объект не найден" hint="Возможно, он удалён." />
  );
}

/**
 * Kept apart from `ObjectScreen` so that its hooks run only once there is data: they need the
 * object's id, and hooks can't stand after an early return.
 */
function ObjectCard({data}: {data: ObjectCardData}) {
  const {object, feed} = data;
  const {member} = data.crews;
  const [requests, refreshRequests] = useRequestCounts(object.id);
  const refreshLinks = useLinkStatuses(object.id);
  // Both requests start at once, and the refresh ends when both have: a failure of either one
  // rejects the whole.
  const refresh = useTeamLive({askServer: () => Promise.all([refreshRequests(), refreshLinks()])});
  // The hook gives the rows below the feed and also `moveLeftovers`, which the card of lying
  // material calls.
  const menu = useObjectMenu(data, () => refreshRequests(true));
  return (
    <>
      <FeedDays
        days={feed}
        objectId={object.id}
        bottom="stackFab"
        onRefresh={refresh}
        foot={
          <>
            <Title>Объект</Title>
            <MenuGroup rows={menu.rows} />
          </>
        }
      >
        <MoneyCard data={data} />
        <TwinCard objectId={object.id} twin={data.crews.twin} />
        <CrewCards object={object} crews={data.crews} requests={requests} />
        <UnfinishedCards data={data} />
        {member?.refusal && <Muted>{member.refusal}</Muted>}
        <ActionTiles tiles={objectTiles(object.id, member, data.movable.length > 0)} />
        <LyingMaterial data={data} onMoveAll={menu.moveLeftovers} />
        <Title>Лента</Title>
        {feed.length === 0 && <Muted>Событий пока нет.</Muted>}
      </FeedDays>
      {!member?.refusal && (
        <Fab
          inStack
          main={{
            icon: 'mic',
            label: 'Надиктовать выработку',
            onPress: () => router.push({pathname: '/voice', params: {objectId: object.id}}),
          }}
        />
      )}
    </>
  );
}

/**
 * What can be recorded on the object. What goes to its owner ends with the access, and only material that a crew
 * brings itself leaves it.
 */
function objectTiles(id: string, member: MemberSide | null, isMovable: boolean): ActionTile[] {
  // Takes the route first and returns the press handler, so nothing opens while the tiles are
  // being built. The object goes as `objectId` unless the tile names its own params: the price
  // route has `id` in its path, and a move wants the object as `from`.
  const open =
    (pathname: RoutePath, params: Record<string, string> = {objectId: id}) =>
    () =>
      router.push({pathname, params});
  // On the user's own object `member` is null, so this is true there.
  const isOpen = !member?.refusal;
  // A tile without `when` is there in any case. For a member with a refusal and nothing movable
  // just two are left: the payment or expense and the object's price list. Without a `member` all
  // seven are shown.
  const tiles: (ActionTile & {when?: boolean})[] = [
    {icon: 'pencil', label: 'Выработка вручную', onPress: open('/output/new'), when: isOpen},
    {icon: 'wallet', label: 'Платёж / расход', onPress: open('/cash/new')},
    {icon: 'camera', label: 'Чек на объект', onPress: open('/receipt'), when: isOpen},
    {icon: 'boxes', label: 'Закупка вручную', onPress: open('/purchase/new'), when: isOpen},
    {icon: 'calculator', label: 'Прайс объекта', onPress: open('/object/[id]/price', {id})},
    {
      icon: 'arrow-left-right',
      label: 'Переместить',
      onPress: open('/move/new', {from: id}),
      when: !member || isMovable,
    },
    {icon: 'shopping-cart', label: 'Купить / привезти', onPress: open('/buy/edit'), when: isOpen},
  ];
  // An empty array makes flatMap drop the tile, and taking `when` out here keeps it from reaching
  // `ActionTiles`. The default stands in for undefined only, so a false `when` stays false.
  return tiles.flatMap(({when = true, ...tile}) => (when ? tile : []));
}
