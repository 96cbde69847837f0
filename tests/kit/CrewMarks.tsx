/*
 * Puts the crew widgets on one screen, each in the state that its data calls for. Some take all
 * they show from the constants here, others get only an object id and have to find the rest
 * themselves. A change of the constants therefore reaches the cards and sync blocks, but not the
 * strips or the team line.
 */
import {Fragment} from 'react';
import {View} from 'react-native';
import type {CrewData} from '#/entry/object/crews/crew-data';
import {CrewCards, CrewsWaiting} from '#/entry/object/crews/OwnerBlocks';
import type {SyncedRecord} from '#/entry/object/crews/synced-record';
import {TeamSyncStatus} from '#/entry/object/crews/TeamSyncStatus';
import type {TeamStatusView} from '#/sync/sync-status';
import {Card} from '#/ui/kit/Card';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Body} from '#/ui/kit/Text';
import {MemberBrigadeChip} from '#/widgets/crews/member-marks';
import {MemberBrigadeStrip} from '#/widgets/crews/MemberBrigadeStrip';
import {ObjectAvatar} from '#/widgets/crews/ObjectAvatar';
import {TeamBadge, TeamCrewLine} from '#/widgets/crews/owner-badges';

/**
 * The avatar and the chip of one card both get this mark, so they speak of the same member and
 * colour.
 */
const MARK = {
  id: 'm1',
  name: 'Сергей',
  color: 3,
  owner: 'Константин Константинопольский',
  brigade: 'Отделочники',
  active: true,
};

const CREWS: CrewData = {member: null, waiting: null, cabinet: {applied: 3, failed: 1}, twin: null};

/**
 * The status is 'ok' although an error, a retry time and a quarantined record are present. The
 * second `TeamSyncStatus` spreads this value and replaces the status alone, so everything else in
 * its view stays equal to the first.
 */
const SYNC: TeamStatusView = {
  isSignedOut: false,
  status: 'ok',
  lastError: 'Сервер не отвечает',
  retryAt: '2026-03-04T22:30:00.000Z',
  waiting: 12,
  quarantined: [{entity: 'outputs', id: 'o1', reason: 'Нет файла фото'}],
};

/**
 * The name serves twice: in the list of held records, and with ` · Дом` after it as the text of
 * the clash.
 */
const HELD: SyncedRecord = {
  name: 'Закупка · Строительная база на Краснопролетарской · 10.03.2026',
  objectId: 'house',
  opening: {pathname: '/purchase/new', params: {}},
};

/** Expects crews on "house" and links of "mirrored" and "closed" in the database. */
export function CrewMarks() {
  // The first three cards differ only in name, from a short one to one that can't fit a narrow
  // line; they all point at "house". The last avatar has an empty name and an id outside the
  // expected data, which shows the look with nothing to go by.
  return (
    <Screen>
      {['Школа №5', 'ЖК Северный парк', 'Реконструкция корпуса на Краснопролетарской'].map(name => (
        <Card key={name}>
          <ListItem
            title={name}
            subtitle="Ленина, 5"
            leading={<ObjectAvatar name={name} objectId="house" square team />}
            extra={<TeamBadge />}
          />
          <TeamCrewLine objectId="house" />
        </Card>
      ))}
      <Card>
        <ListItem
          title="Дача"
          leading={<ObjectAvatar name="Дача" objectId="mirrored" mark={MARK} />}
          extra={<MemberBrigadeChip mark={MARK} />}
        />
      </Card>
      {['mirrored', 'closed'].map(objectId => (
        <Fragment key={objectId}>
          <MemberBrigadeStrip objectId={objectId} />
        </Fragment>
      ))}
      <CrewsWaiting waiting={{total: 123_456_789, rows: 12, handovers: [{member_id: 'm1'}]}} />
      <CrewCards
        object={{id: 'house', shared_at: '2026-03-01'}}
        crews={CREWS}
        requests={{pending: 2, asked: 0, toApply: 1}}
      />
      <TeamSyncStatus view={SYNC} held={[HELD]} />
      <TeamSyncStatus view={{...SYNC, status: 'conflict'}} clash={`${HELD.name} · Дом`} />
      <View>
        <Body>Без бригад</Body>
        <ObjectAvatar name="" objectId="none" team />
      </View>
    </Screen>
  );
}
