/*
 * Builds the list of materials as one card a group, whose head opens and closes it. What the user
 * opened or closed is held in state, read from the settings at first and written back at each
 * toggle. A group he never touched follows a default that depends on how long the list is, so it
 * can change as materials are added.
 */
import type {ReactElement} from 'react';
import {useState} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {MaterialGroupKey} from '#/domain';
import {groupMaterials} from '#/domain';
import type {ListedMaterial} from '#/ledger/stock/materials';
import {cardSlices} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {groupSubtitle, isOpened, readOpened, saveOpened} from './material-groups';

interface MaterialBlock {
  key: MaterialGroupKey;
  label: string;
  items: ListedMaterial[];
}

/** The rows of a long screen: a card a group, with its materials while it is open. */
export function useMaterialGroups(
  db: Database,
  materials: readonly ListedMaterial[],
  renderItem: (material: ListedMaterial) => ReactElement,
): ReactElement[] {
  // The initializer runs on the first render only, so later renders don't read the setting again,
  // not even with another database.
  const [opened, setOpened] = useState(() => readOpened(db));
  const blocks = groupMaterials(materials, material => material.name);
  // Counted over the whole list and not per group: 12 materials start open, 13 start closed,
  // unless they all fall into one group.
  const counts = {materials: materials.length, groups: blocks.length};

  // Takes the state before the tap and stores its opposite. From then on the group has an entry of
  // its own and no longer follows the default.
  const toggle = (key: string, open: boolean) => {
    const next = {...opened, [key]: !open};
    setOpened(next);
    try {
      saveOpened(db, next, seedDeps);
    } catch (error) {
      // The group opens all the same; at the next start it is as it was.
      console.warn('warehouse groups', error);
    }
  };
  // A closed group still gives its head, but renderItem isn't called for its materials.
  return blocks.flatMap(block => {
    const open = isOpened(opened, block.key, counts);
    return cardSlices([
      <GroupHead key={block.key} block={block} open={open} onToggle={toggle} />,
      ...(open ? block.items : []).map(renderItem),
    ]);
  });
}

type GroupHeadProps = {
  block: MaterialBlock;
  open: boolean;
  onToggle: (key: string, open: boolean) => void;
};

/**
 * The label repeats the visible text because an aria-label replaces what a screen reader would
 * gather from the children.
 */
function GroupHead({block, open, onToggle}: GroupHeadProps) {
  const palette = usePalette();
  const subtitle = groupSubtitle(block.items);
  return (
    <Pressable
      role="button"
      aria-label={`${block.label}, ${subtitle}`}
      aria-expanded={open}
      onPress={() => onToggle(block.key, open)}
      style={fading(styles.head)}
    >
      <View style={styles.texts}>
        <Text style={[type.heading, {color: palette.ink}]}>{block.label}</Text>
        <Muted>{subtitle}</Muted>
      </View>
      <View style={open && styles.turned}>
        <Icon name="chevron-right" size={22} color={palette.inkMuted} />
      </View>
    </Pressable>
  );
}

/**
 * A quarter turn makes the right chevron point down while the group is open.
 */
const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  texts: {flex: 1},
  turned: {transform: [{rotate: '90deg'}]},
});
