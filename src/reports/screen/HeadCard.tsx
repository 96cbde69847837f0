/*
 * Draws the head of a report from a view in which the texts, the notes and the buttons are already
 * decided. A press hands back the action of its button, and the parent decides what that does. The
 * actions also serve as React keys, so one view must not list the same action twice.
 */
import {StyleSheet, Text, View} from 'react-native';
import {StatusChip} from '#/reports/list/StatusChip';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Muted} from '#/ui/kit/Text';
import {fs, spacing, type, usePalette} from '#/ui/theme';
import {ObjectName} from '#/widgets/places/ObjectName';
import {ReportNotes} from './ReportNotes';
import type {HeadAction, HeadCard as HeadView} from './shown-blocks';

type HeadCardProps = {objectId: string; view: HeadView; onAction: (action: HeadAction) => void};

/** The days and the sum of the report, and how far it has come. */
export function HeadCard({objectId, view, onAction}: HeadCardProps) {
  // PERIOD_WIDTH and styles stand below the component; that works because they are read at render
  // time, after the whole module has run.
  const {ink} = usePalette();
  return (
    <Card>
      <ObjectName id={objectId} />
      <View style={styles.title}>
        <Text
          role="heading"
          aria-level={2}
          style={[type.heading, styles.period, {minWidth: fs(PERIOD_WIDTH), color: ink}]}
        >
          {view.period}
        </Text>
        <StatusChip status={view.status} />
      </View>
      {view.openLink && <Muted>{view.openLink}</Muted>}
      <Row strong label="Сумма" value={view.sum} />
      <ReportNotes notes={view.notes} />
      {view.buttons.map(({action, icon, title}) => (
        <Button
          key={action}
          title={title}
          icon={icon}
          kind="secondary"
          onPress={() => onAction(action)}
        />
      ))}
    </Card>
  );
}

/** Where less than this is left beside the status, the status takes a line of its own. */
const PERIOD_WIDTH = 190;

const styles = StyleSheet.create({
  title: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    columnGap: spacing.sm,
    rowGap: spacing.xs,
  },
  period: {flex: 1},
});
