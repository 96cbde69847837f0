/*
 * Sends the user from a material expense to the screens that enter a purchase: by receipt, by
 * voice or by hand. Each button first calls onLeave, then replaces the current screen and passes
 * the object along if there is one.
 */
import {router} from 'expo-router';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import type {RoutePath} from '#/ui/navigation/route-path';

type MaterialViaPurchaseProps = {objectId: string | null; onLeave: () => void};

/** Money for material belongs to a purchase, or the stock would never hear of it. */
export function MaterialViaPurchase({objectId, onLeave}: MaterialViaPurchaseProps) {
  // Returns the handler instead of navigating, so it can be called while drawing. objectId is
  // spread last and wins over the same key in params; null adds nothing. Since the route is
  // replaced, going back doesn't return to the form that was left.
  const open = (pathname: RoutePath, params?: Record<string, string>) => () => {
    onLeave();
    router.replace({pathname, params: {...params, ...(objectId && {objectId})}});
  };
  return (
    <Card>
      <Title>Материал - через закупку</Title>
      <Muted>
        Так материал попадёт на склад (или на объект), а расход в «Деньгах» появится сам. Просто
        сумма здесь материал не оприходует.
      </Muted>
      <Button title="Чек" icon="camera" onPress={open('/receipt')} />

      <Button
        title="Надиктовать приход"
        icon="mic"
        kind="secondary"
        onPress={open('/voice', {mode: 'receipt'})}
      />
      <Button title="Приход вручную" kind="secondary" onPress={open('/purchase/new')} />
    </Card>
  );
}
