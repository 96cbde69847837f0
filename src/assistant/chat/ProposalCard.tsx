/*
 * Shows one proposal of the assistant together with its state. The words come from cardTexts, and
 * the item's state decides what stands under them: two buttons while pending, otherwise the
 * outcome. The card decides nothing itself: presses go up through onApply and onDecline, and the
 * new state comes back down in item.
 */
import {StyleSheet, Text, View} from 'react-native';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, IconText, Muted, Title} from '#/ui/kit/Text';
import {fontOf, fs, spacing, type, usePalette} from '#/ui/theme';
import type {CardRow} from './card-texts';
import {cardTexts} from './card-texts';
import type {ProposalItem} from './conversation';

type ProposalCardProps = {
  item: ProposalItem;
  disabled: boolean;
  onApply: () => void;
  onDecline: () => void;
};

export function ProposalCard({item, disabled, onApply, onDecline}: ProposalCardProps) {
  const {accent, border} = usePalette();
  const {proposal, state, error} = item;
  // An error on the item means that an attempt was refused, which can change the words on the
  // apply button. The card may still be pending then, with the error above its buttons.
  const {title, rows, notes, action} = cardTexts(proposal, error !== undefined);
  // Room for the longer title with its icon; where that is lacking, one stands under the other.
  const half = {flexGrow: 1, flexBasis: fs(90) + 64};
  // Rows are keyed by index because two of them may read the same; notes are keyed by their text,
  // so they must differ within a card.
  return (
    <Card style={[styles.card, {borderColor: state === 'pending' ? accent : border}]}>
      <Title>{title}</Title>
      {rows.map((row, index) => (
        <Line key={index} {...row} />
      ))}
      {notes.map(note => (
        <Muted key={note}>{note}</Muted>
      ))}
      {error !== undefined && <Body danger>{error}</Body>}
      {state === 'pending' && (
        <View style={styles.buttons}>
          <View style={half}>
            <Button title={action} icon="check" disabled={disabled} onPress={onApply} />
          </View>
          <View style={half}>
            <Button
              title="Не надо"
              icon="x"
              kind="secondary"
              disabled={disabled}
              onPress={onDecline}
            />
          </View>
        </View>
      )}
      {state === 'applied' && (
        <IconText icon="check" tone="ok">
          Применено
        </IconText>
      )}
      {state === 'rejected' && <Muted>Отклонено</Muted>}
    </Card>
  );
}

/**
 * The strong part is drawn inside the muted line, so a row that has strong but no sub would not
 * show it.
 */
function Line({text, sub, strong}: CardRow) {
  const {ink} = usePalette();
  return (
    <View>
      <Body>{text}</Body>
      {sub !== undefined && (
        <Muted>
          {sub}
          <Text style={[fontOf(type.bodyStrong), {color: ink}]}>{strong}</Text>
        </Muted>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  card: {borderWidth: 1},
  buttons: {flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm},
});
