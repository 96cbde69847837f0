import type {ReactElement, ReactNode} from 'react';
import {Fragment, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {cardSlices} from '#/ui/kit/Card';
import {Body} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';

type FoldedList = {
  title: string;
  initiallyOpen?: boolean;
  /** Stands under the title, folded or not. */
  head?: ReactNode;
  /** Each with a key. */
  lines: readonly ReactElement[];
  /** How many of the first ones the user is to answer or to know of, and so show also while the others are folded. */
  asking?: number;
};

/** A card with a list of any length, as rows of a `LongScreen`; none without lines. */
export function useFoldedList({title, initiallyOpen = false, head, lines, asking = 0}: FoldedList) {
  const [open, setOpen] = useState(initiallyOpen);
  if (lines.length === 0) return [];
  return cardSlices([
    <Fragment key={title}>
      <View style={styles.title}>
        <Body bold>{`${title} - ${lines.length}`}</Body>
        <TextLink
          title={open ? 'Свернуть' : 'Показать'}
          expanded={open}
          onPress={() => setOpen(!open)}
        />
      </View>
      {head}
    </Fragment>,
    ...(open ? lines : lines.slice(0, asking)),
  ]);
}

const styles = StyleSheet.create({
  title: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'space-between',
  },
});
