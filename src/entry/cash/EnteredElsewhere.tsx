import {router} from 'expo-router';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import type {RoutePath} from '#/ui/navigation/route-path';

type ElsewhereProps = {
  objectId: string | null;
  /** What was entered of it. */
  payout: {amount: string; date: string | null};
  /** The stored expense that is corrected. */
  spentId: string | undefined;
  /** With what goes along beside the place. */
  onLeave: (...taken: ('amount' | 'date')[]) => void;
};

/** Money for a crew belongs to its account, or the debt would stay as it was. */
export function PayoutViaReports({objectId, payout, onLeave}: ElsewhereProps) {
  const open = () => {
    onLeave('amount', 'date');
    const {amount, date} = payout;
    const params = {
      ...(objectId && {object: objectId}),
      ...(amount && {amount}),
      ...(date && {date}),
    };
    router.replace({pathname: '/team/reports', params});
  };
  return (
    <Card>
      <Title>Выплата бригаде - через её отчёты</Title>
      <Muted>
        Так уменьшится долг, и бригада увидит выплату у себя, а расход в «Деньгах» появится сам.
        Просто сумма здесь долг не уменьшит.
      </Muted>
      <Button title="Отчёты бригад и долг" onPress={open} />
    </Card>
  );
}

/** Money for material belongs to a purchase, or the stock would never hear of it. */
export function MaterialViaPurchase({objectId, payout, spentId, onLeave}: ElsewhereProps) {
  const open = (pathname: RoutePath, params?: Record<string, string>) => () => {
    onLeave(...(params?.date ? (['date'] as const) : []));
    router.replace({pathname, params: {...params, ...(objectId && {objectId})}});
  };
  const {date} = payout;
  const known = {...(date && {date}), ...(spentId && {spentId})};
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
      <Button title="Приход вручную" kind="secondary" onPress={open('/purchase/new', known)} />
    </Card>
  );
}
