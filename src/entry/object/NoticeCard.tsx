import {Card} from '#/ui/kit/Card';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {LONG_PRESS_MS} from '#/ui/kit/PressRow';
import {Body, Muted} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';

type NoticeCardProps = {
  title: string;
  note: string;
  /** Something went wrong, rather than merely waits. */
  danger?: boolean;
  onPress: () => void;
  onLongPress?: () => void;
  /** For screen readers. */
  hint?: string;
};

/** What waits for the user on an object; a tap leads there. */
export function NoticeCard({title, note, danger, onPress, onLongPress, hint}: NoticeCardProps) {
  const {bronzeTint, line} = usePalette();
  return (
    <Pressable
      role="button"
      accessibilityHint={hint}
      onPress={onPress}
      onLongPress={onLongPress}
      delayLongPress={LONG_PRESS_MS}
      style={fading(null, 0.7)}
    >
      <Card style={!danger && {backgroundColor: bronzeTint, borderColor: line}}>
        <Body bold={!danger} danger={danger}>
          {title}
        </Body>
        <Muted>{note}</Muted>
      </Card>
    </Pressable>
  );
}
