/*
 * Draws one audit finding as a bordered card and reports the user's choices through callbacks. The
 * finding's severity picks the label, tone and border colour, while its optional parts decide
 * which buttons appear. The card keeps no state of its own, so a hidden finding looks different
 * only once the parent passes a new `hidden`.
 */
import {StyleSheet, View} from 'react-native';
import type {AuditFinding, AuditTarget} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, IconText, Title} from '#/ui/kit/Text';
import {spacing, usePalette} from '#/ui/theme';

/**
 * An error and a warning share the `warn` tone, so label and border tell them apart. `border` is
 * used as a key of the palette.
 */
const SEVERITIES = {
  error: {label: 'Ошибка', tone: 'warn', border: 'danger'},
  warn: {label: 'Проверьте', tone: 'warn', border: 'accent'},
  info: {label: 'Совет', tone: 'muted', border: 'border'},
} as const;

type FindingCardProps = {
  finding: AuditFinding;
  hidden: boolean;
  /**
   * Offered when the finding has either `fix` or `mistyped`, and not while it is hidden.
   */
  onFix: () => void;
  onOpen: (target: AuditTarget) => void;
  /** Hides the finding, or brings a hidden one back. */
  onMove: () => void;
};

export function FindingCard({finding, hidden, onFix, onOpen, onMove}: FindingCardProps) {
  const palette = usePalette();
  const {title, detail, fix, mistyped, target} = finding;
  const {label, tone, border} = SEVERITIES[finding.severity];
  return (
    <Card style={[styles.card, {borderColor: palette[border]}]}>
      <IconText icon="triangle-alert" tone={tone}>
        {label}
      </IconText>
      <Title>{title}</Title>
      <Body>{detail}</Body>
      {(fix ?? mistyped) && !hidden && <Button title="Исправить" onPress={onFix} />}
      <View style={styles.buttons}>
        {target && (
          <View style={styles.button}>
            <Button kind="secondary" title="Открыть" onPress={() => onOpen(target)} />
          </View>
        )}
        <View style={styles.button}>
          <Button kind="secondary" title={hidden ? 'Вернуть' : 'Скрыть'} onPress={onMove} />
        </View>
      </View>
    </Card>
  );
}

const styles = StyleSheet.create({
  card: {borderWidth: 1, marginBottom: spacing.md},
  buttons: {flexDirection: 'row', gap: spacing.sm},
  button: {flex: 1},
});
