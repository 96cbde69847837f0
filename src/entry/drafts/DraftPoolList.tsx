/*
 * Draws the drafts it is given as one tinted card, with a pressable row for each. It keeps no
 * state of its own: the two hooks hand it an open and a discard function, and a row calls them
 * with its own draft. A press opens; a long press and the bin button both run the same discard.
 * The wording of a row comes from the draft text helpers, so the card only lays it out.
 */
import {StyleSheet, Text, View} from 'react-native';
import type {OutputDraftEntry} from '#/ledger/output/draft-pool';
import {Card} from '#/ui/kit/Card';
import {IconButton} from '#/ui/kit/IconButton';
import {PressRow} from '#/ui/kit/PressRow';
import {Muted, Title} from '#/ui/kit/Text';
import {spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {draftContent, draftTitle, DRAFT_KIND_LABEL} from './draft-texts';
import {useDiscardOutputDraft, useOpenOutputDraft} from './output-draft-actions';

/** Output that was begun and not posted yet. */
export function DraftPoolList({drafts}: {drafts: readonly OutputDraftEntry[]}) {
  const palette = usePalette();
  const open = useOpenOutputDraft();
  const discard = useDiscardOutputDraft();
  // Stays below the three hooks: React needs the same hooks on each render, and the list can go
  // from empty to filled while the component is mounted.
  if (drafts.length === 0) return null;
  return (
    <Card style={{backgroundColor: palette.bronzeTint}}>
      <Title>{`Черновики выработки (${drafts.length})`}</Title>
      <View>
        {drafts.map((draft, index) => {
          const {objectName, kind, label} = draft;
          return (
            <PressRow
              key={draft.key}
              label={`Черновик выработки: ${objectName}, ${DRAFT_KIND_LABEL[kind]}, ${label}`}
              hint="Нажмите, чтобы продолжить. Долгое нажатие - удалить."
              onPress={() => open(draft)}
              onLongPress={() => discard(draft)}
              style={[styles.draft, index > 0 && [styles.next, {borderColor: palette.inkMuted}]]}
            >
              <View style={styles.texts}>
                <Text style={[type.bodyStrong, {color: palette.ink}]}>{draftTitle(draft)}</Text>
                <Muted>{draftContent(draft)}</Muted>
              </View>
              <IconButton
                icon="trash-2"
                label={`Удалить черновик: ${objectName}`}
                onPress={() => discard(draft)}
                style={styles.bin}
              />
            </PressRow>
          );
        })}
      </View>
    </Card>
  );
}

/**
 * The top border is added from the second row on, so three drafts get two dividers. The negative
 * margin shifts the bin button to the right, past its normal place in the row.
 */
const styles = StyleSheet.create({
  draft: {flexDirection: 'row', alignItems: 'center', minHeight: TAP_MIN, gap: spacing.sm},
  next: {borderTopWidth: StyleSheet.hairlineWidth},
  texts: {flex: 1, paddingVertical: spacing.sm},
  bin: {marginRight: -spacing.md},
});
