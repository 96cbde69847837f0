/*
 * Lists the figures behind an object's money, each with an optional note, and ends with a link
 * that explains the margin.
 */
import {router} from 'expo-router';
import {View} from 'react-native';
import {explainMargin} from '#/entry/margin/explain-margin';
import {MARGIN_QUESTION} from '#/ledger/money/margin-texts';
import {Row} from '#/ui/kit/Row';
import {Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {objectDetails} from './object-card';
import type {ObjectCardData} from './object-card-data';

/** What the figures of the object are made up of. */
export function ObjectDetails({data}: {data: ObjectCardData}) {
  // The link for adding dates shows only when both are missing; a start or an end alone is enough
  // to hide it.
  const {id, start_date, end_date} = data.object;
  return (
    <>
      {!start_date && !end_date && (
        <TextLink
          title="+ указать сроки по договору"
          onPress={() => router.push({pathname: '/object/[id]/edit', params: {id}})}
        />
      )}
      {objectDetails(data).map(({label, value, note}) => (
        <View key={label}>
          <Row secondary label={label} value={value} />
          {note && <Muted>{note}</Muted>}
        </View>
      ))}
      <TextLink title={MARGIN_QUESTION} onPress={() => explainMargin('object')} />
    </>
  );
}
