/*
 * Draws the secondary button that offers a bulk price change and leaves the tap to the caller.
 */
import {Button} from '#/ui/kit/Button';

export function BulkStartButton({onPress}: {onPress: () => void}) {
  return (
    <Button
      title="Выбрать - поменять цены разом"
      icon="square-check"
      kind="secondary"
      onPress={onPress}
    />
  );
}
