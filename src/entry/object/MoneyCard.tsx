/*
 * Draws the main card of an object: its head, the money figures, the state of the crews, warnings
 * and the ways to its reports and summary. The figures and texts are worked out by objectMoney
 * from the data passed in, and this code only lays them out. The crew blocks stand between them,
 * fed from the same data, while the head and the blocks that take an id are given just the object.
 * Further details are mounted on demand, under a link that folds them again.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {inLine, toIsoDate} from '#/domain';
import {MemberBlocks} from '#/entry/object/crews/MemberBlocks';
import {CrewsAtWork, CrewsWaiting} from '#/entry/object/crews/OwnerBlocks';
import {OBJECT_STATUS_LABEL} from '#/ledger/labels';
import type {BuildingObject} from '#/ledger/objects/objects';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {StatGrid} from '#/ui/kit/StatGrid';
import {Body, Muted, StatusBadge} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {spacing, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberMarkFor} from '#/widgets/crews/member-marks';
import {MemberBrigadeStrip} from '#/widgets/crews/MemberBrigadeStrip';
import {ObjectAvatar} from '#/widgets/crews/ObjectAvatar';
import {MATERIAL_CELL, objectMoney} from './object-card';
import type {ObjectCardData} from './object-card-data';
import {ObjectDetails} from './ObjectDetails';

/** The object, and how it stands with its money. */
export function MoneyCard({data}: {data: ObjectCardData}) {
  // Lives in this component only, so a card mounted anew starts folded.
  const [showsDetails, setShowsDetails] = useState(false);
  const {object, crews} = data;
  const {id} = object;
  // Today's date is passed in on each render, so a card that is drawn again after midnight reckons
  // with the new day.
  const {cells, labor, received, warnings} = objectMoney(data, toIsoDate(new Date()));
  // Goes to the one cell whose label equals MATERIAL_CELL; the others stay as objectMoney made
  // them. The match is by label, so the cell has to keep using that constant, or the tap is lost
  // without an error.
  const openMaterial = () => router.push({pathname: '/object/[id]/material', params: {id}});
  return (
    <Card>
      <MemberBrigadeStrip objectId={id} />
      <ObjectHead object={object} />
      <StatGrid
        cells={cells.map(cell =>
          cell.label === MATERIAL_CELL ? {...cell, onPress: openMaterial} : cell,
        )}
      />
      <MemberBlocks objectId={id} member={crews.member} />
      {labor && <Muted>{labor}</Muted>}
      <CrewsWaiting waiting={crews.waiting} />
      <Muted>{received}</Muted>
      {warnings.map(text => (
        <Body key={text} danger>
          {text}
        </Body>
      ))}
      <Button
        title="Отчёты"
        icon="file-spreadsheet"
        onPress={() => router.push({pathname: '/report/[objectId]', params: {objectId: id}})}
      />
      <Button
        title="Полная сводка объекта"
        kind="secondary"
        onPress={() => router.push({pathname: '/object/[id]/summary', params: {id}})}
      />
      {showsDetails && <ObjectDetails data={data} />}
      <TextLink
        title={showsDetails ? 'Свернуть' : 'Сроки и подробности'}
        expanded={showsDetails}
        onPress={() => setShowsDetails(!showsDetails)}
      />
    </Card>
  );
}

/**
 * Shows who and where the object is: avatar, name, status, customer with address, and the crews at
 * work. It reads the database itself for the member mark, so the card need not pass it down.
 */
function ObjectHead({object}: {object: BuildingObject}) {
  const palette = usePalette();
  const db = useWorkspaceDb();
  const {id, name, status, customer_name, address} = object;
  // Customer and address share one line, and when there is nothing to show the line is left out,
  // so it takes up no gap.
  const customer = inLine(customer_name, address);
  return (
    <View style={styles.head}>
      <ObjectAvatar name={name} objectId={id} size={44} square mark={memberMarkFor(db, id)} />
      <View style={styles.texts}>
        <View style={styles.title}>
          <Text
            role="heading"
            aria-level={2}
            style={[type.heading, styles.name, {color: palette.ink}]}
          >
            {name}
          </Text>
          <StatusBadge status={status} label={OBJECT_STATUS_LABEL[status]} />
        </View>
        {customer ? <Muted>{customer}</Muted> : null}
        <CrewsAtWork objectId={id} />
      </View>
    </View>
  );
}

/**
 * The name grows to fill its line, which pushes the status to the far edge, and its width limit
 * makes a long name wrap inside the card.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', gap: 12},
  texts: {flex: 1, justifyContent: 'center', gap: 2},
  // A name that needs the whole line takes the status to the next one.
  title: {flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.sm},
  name: {flexGrow: 1, maxWidth: '100%'},
});
