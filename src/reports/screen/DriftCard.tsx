/*
 * Draws the ready-made warning, lines and button title of the view and passes the press to onSave.
 * An empty lines string is skipped, so that no blank paragraph stands in the card.
 */
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Warning} from '#/ui/kit/Text';
import type {ReportView} from './shown-blocks';

type DriftCardProps = {drift: NonNullable<ReportView['drift']>; onSave: () => void};

/** The books have changed since the report went out. */
export function DriftCard({drift: {warning, lines, text, button}, onSave}: DriftCardProps) {
  return (
    <Card>
      <Warning text={warning} />
      {lines !== '' && <Body>{lines}</Body>}
      <Muted>{text}</Muted>
      <Button title={button} icon="save" kind="secondary" onPress={onSave} />
    </Card>
  );
}
