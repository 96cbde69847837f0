import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';

export interface Unbilled {
  text: string;
  label: string;
  onPress: () => void;
  /** Ends it without a charge, or mends it first. */
  other?: {label: string; onPress: () => void};
}

/** Asks after what would otherwise never be billed. */
export function LyingCard({text, label, onPress, other}: Unbilled) {
  return (
    <Card>
      <Muted>{text}</Muted>
      <Button title={label} kind="secondary" onPress={onPress} />
      {other && <Button title={other.label} kind="secondary" onPress={other.onPress} />}
    </Card>
  );
}
