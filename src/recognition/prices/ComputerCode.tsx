/*
 * Shows the address and code for sending a price list from a computer, then either a waiting note
 * or an offer of a new code. It holds no state and runs no timer: the session, its expiry and the
 * busy flag come from the parent, and both buttons only call back.
 */
import {ActivityIndicator, StyleSheet, Text} from 'react-native';
import {formatTime} from '#/domain';
import type {ImportSession} from '#/server/formats/price-import';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {type, usePalette} from '#/ui/theme';

/**
 * The session's fields are spread straight into the props, so the parent passes the session as it
 * is.
 */
type ComputerCodeProps = ImportSession & {
  /**
   * Swaps the spinner for the renewal button; cancelling stays possible either way.
   */
  expired?: boolean;
  busy: boolean;
  onRenew: () => void;
  onCancel: () => void;
};

/** Tells the user what to type on his computer, and waits. */
export function ComputerCode({
  url,
  display,
  expires_at,
  expired,
  busy,
  onRenew,
  onCancel,
}: ComputerCodeProps) {
  const {accent, ink} = usePalette();
  return (
    <Screen>
      <Title>Прайс с компьютера</Title>
      <Card>
        <Body>1. На компьютере откройте</Body>
        <Body bold>{url.replace(/^https?:\/\//, '')}</Body>
        <Body>2. Введите код</Body>
        <Text style={[type.moneyXl, styles.code, {color: ink}]}>{display}</Text>
        <Body>
          3. Выберите файлы прайса и нажмите «Отправить». Результат придёт сюда - проверите и
          сохраните.
        </Body>
      </Card>
      {expired ? (
        <>
          <Body danger>Код истёк (10 минут). Получите новый.</Body>
          <Button title="Новый код" disabled={busy} onPress={onRenew} />
        </>
      ) : (
        <>
          <ActivityIndicator color={accent} />
          <Muted>
            {`Жду файл… Код действует до ${formatTime(expires_at)}. Можно закрыть экран - когда разберётся, на Главной появится «Прайс с компьютера готов».`}
          </Muted>
        </>
      )}
      <Button title="Отмена" kind="secondary" onPress={onCancel} />
    </Screen>
  );
}

const styles = StyleSheet.create({code: {textAlign: 'center', letterSpacing: 4}});
