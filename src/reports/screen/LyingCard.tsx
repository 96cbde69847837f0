import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';

export interface Unbilled {
  text: string;
  label: string;
  onPress: () => void;
  /** Ends it without a charge. */
  drop?: {label: string; onPress: () => void};
}

/** Asks after what would otherwise never be billed. */
export function LyingCard({text, label, onPress, drop}: Unbilled) {
  return (
    <Card>
      <Muted>{text}</Muted>
      <Button title={label} kind="secondary" onPress={onPress} />
      {drop && <Button title={drop.label} kind="secondary" onPress={drop.onPress} />}
    </Card>
  );
}
