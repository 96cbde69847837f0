/*
 * Asks the user to answer one login request by picking a number or denying it. An answer goes
 * through send into result: a retry leaves the choices on the sheet with the error below them,
 * while any other kind replaces them with its text. One timer closes the sheet, either when the
 * request expires or shortly after a final answer.
 */
import {useEffect, useEffectEvent, useState} from 'react';
import {ScrollView, StyleSheet, Text, View} from 'react-native';
import {announce} from '#/platform/announce';
import type {TeamApi} from '#/server/client/team/team-api';
import type {PortalRequest} from '#/server/formats/team/cabinet';
import {useBusy} from '#/ui/hooks/useBusy';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Pressable} from '#/ui/kit/Pressable';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {radius, spacing, type, usePalette} from '#/ui/theme';
import {browserLabel, networkLabel} from './computers';
import type {LoginResult} from './login-answers';
import {approveLogin, denyLogin} from './login-answers';
import {msUntilExpiry} from './login-poller';

const HEADING = 'Вход в кабинет на компьютере';
const CLOSE_DELAY_MS = 4000;

/**
 * api is a function, so the client is obtained when an answer is sent and not when the sheet is
 * drawn.
 */
type LoginSheetProps = {
  request: PortalRequest;
  api: () => TeamApi;
  onApproved: () => void;
  onClose: () => void;
};

export function LoginSheet({request, api, onApproved, onClose}: LoginSheetProps) {
  const [busy, run] = useBusy();
  const [result, setResult] = useState<LoginResult | null>(null);
  // Null both before the first answer and after a retry, so a failed sending keeps the number
  // buttons and the expiry timer as they were.
  const final = result?.kind === 'retry' ? null : result;

  // The parent may pass a new onClose on each render. As a dependency of the effect it would
  // restart the timer every time; this way the effect calls the latest one without depending on
  // it.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (final) announce(final.text);
    // With 90 seconds left and a final answer after 30, the cleanup drops the expiry timer and the
    // sheet closes at about 34 seconds. An expiry that has passed or can't be read gives 0, which
    // closes the sheet at once.
    const delay = final ? CLOSE_DELAY_MS : msUntilExpiry(request, Date.now());
    const timer = setTimeout(() => close(), delay);
    return () => clearTimeout(timer);
  }, [final, request]);

  const send = (answer: () => Promise<LoginResult>) =>
    run(async () => {
      // approveLogin and denyLogin turn refusals and lost connections into a LoginResult, so a
      // failure arrives here as a value to show.
      const answered = await answer();
      setResult(answered);
      if (answered.kind === 'approved') onApproved();
    });

  return (
    <BottomSheet name={HEADING} onClose={onClose}>
      <Title>{HEADING}</Title>
      {/* However much a computer says of itself, the answers stay in reach. */}
      <ScrollView style={styles.yielding}>
        <Muted>{browserLabel(request.user_agent)}</Muted>
      </ScrollView>
      <ScrollView style={[styles.bounded, {maxHeight: 2 * type.small.lineHeight}]}>
        <Muted>{networkLabel(request.ip_net)}</Muted>
      </ScrollView>
      <View aria-live="polite">
        {final ? (
          <Body bold danger={final.kind !== 'approved'}>
            {final.text}
          </Body>
        ) : (
          <Body bold>Выберите число, которое видно на экране компьютера</Body>
        )}
      </View>
      {final ? (
        <Button title="Закрыть" kind="secondary" onPress={onClose} />
      ) : (
        <>
          <View style={styles.choices}>
            {request.choices.map((number, index) => (
              <NumberButton
                key={index}
                number={number}
                disabled={busy}
                onPress={() => send(() => approveLogin(api(), request.id, number))}
              />
            ))}
          </View>
          {result && (
            <ScrollView style={[styles.bounded, {maxHeight: 4 * type.body.lineHeight}]}>
              <Body danger>{result.text}</Body>
            </ScrollView>
          )}
          <Button
            title="Это не я - отклонить"
            kind="secondary"
            disabled={busy}
            onPress={() => send(() => denyLogin(api(), request.id))}
          />
        </>
      )}
    </BottomSheet>
  );
}

type NumberButtonProps = {number: number; disabled: boolean; onPress: () => void};

/**
 * The palette is read on each render, so the colours are laid over the static style here. A
 * disabled button is dimmed like a pressed one, which shows that an answer is on its way.
 */
function NumberButton({number, disabled, onPress}: NumberButtonProps) {
  const palette = usePalette();
  return (
    <Pressable
      role="button"
      aria-label={`Число ${number}`}
      disabled={disabled}
      onPress={onPress}
      style={({pressed}) => [
        styles.number,
        {backgroundColor: palette.bronze},
        (pressed || disabled) && styles.dimmed,
      ]}
    >
      <Text style={[type.moneyLg, {color: palette.onBronze}]}>{number}</Text>
    </Pressable>
  );
}

/**
 * The browser text may shrink and scroll, while the bounded boxes keep their height up to a cap:
 * two lines for the network, four for a retry message. A long user agent therefore gives way
 * before the buttons do.
 */
const styles = StyleSheet.create({
  yielding: {flexGrow: 0, flexShrink: 1},
  bounded: {flexGrow: 0, flexShrink: 0},
  choices: {flexDirection: 'row', gap: spacing.sm, marginVertical: spacing.xs},
  number: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    minHeight: 72,
    borderRadius: radius.md,
  },
  dimmed: {opacity: 0.5},
});
