/*
 * Lets the user write a letter with an optional screenshot, and shows a card of thanks once it is
 * sent. The whole letter is one `LetterForm` in state: a change is shown, then stored as a draft
 * by `keepLetter`, and a press hands the form to `sendLetter`, whose result replaces it. The
 * form's `sent` decides which of the two views is drawn. The fields are locked during sending,
 * because the returned form overwrites the one on the screen.
 */
import {useRef, useState} from 'react';
import {StyleSheet, Text} from 'react-native';
import {appDb, seedDeps} from '#/db/app-db';
import {DEVELOPER} from '#/domain/maker';
import {fileExists} from '#/platform/kept-files';
import {keloClient} from '#/server/clients';
import type {AccountView} from '#/server/formats/account';
import {currentAccount} from '#/server/identity/account-store';
import {PROFILE_TITLE, supportIdOf, supportLine} from '#/server/identity/account-texts';
import {attempt} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Input} from '#/ui/kit/Input';
import {Screen} from '#/ui/kit/Screen';
import {Body, IconText, Muted, Title, Warning} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {TickRow} from '#/ui/kit/TickRow';
import {leave} from '#/ui/navigation/leave';
import {openPage} from '#/ui/navigation/open-page';
import {type, usePalette} from '#/ui/theme';
import type {LetterForm, LetterOpening} from './letter-form';
import {keepLetter, openLetter, sendLetter} from './letter-form';
import {ScreenshotField} from './ScreenshotField';
import {FEEDBACK_MAX_TEXT} from './sending';

const WE_READ = 'Читаем каждый отзыв, частое чиним первым.';
const MAY_REPLY = 'Можно ответить мне';
/**
 * The subject has to be encoded to stand in a mailto address: its space becomes `%20`.
 */
const NEW_MAIL = `mailto:${DEVELOPER.email}?subject=${encodeURIComponent('Zurade Doda')}`;

export function FeedbackScreen(opening: LetterOpening) {
  // The draft is read once, on mount. Later changes of it, as by the server pass, don't reach this
  // state; `sendLetter` finds them by comparing `stored` with the database.
  const [form, setForm] = useState(() => openLetter(appDb, opening, fileExists));
  // A screenshot is ready only a while after it was picked, when more has been typed.
  const latest = useRef(form);
  // The ref is set at once, the state only with the next render. Two changes made between renders
  // therefore add up instead of the second undoing the first.
  const show = (next: LetterForm) => {
    latest.current = next;
    setForm(next);
  };
  // Read once as well: signing in while this screen stays mounted doesn't change the reply lines.
  const [account] = useState(() => currentAccount(appDb));
  const [sending, run] = useBusy();
  // The change is shown before it is stored, so typed text stays visible even if storing throws.
  // The second `show` takes over the new `stored` id and the cleared failure from `keepLetter`.
  // After a sent letter, `change({sent: null})` meets blank text and no `stored`, so no draft is
  // touched.
  const change = (changed: Partial<LetterForm>) => {
    show({...latest.current, ...changed});
    attempt(() => show(keepLetter(appDb, latest.current, seedDeps)));
  };
  const send = () =>
    run(async () => show(await sendLetter(appDb, keloClient(), form, seedDeps, fileExists)));

  // The separate key makes React mount a new `Screen` instead of reusing the one of the form along
  // with its inner state.
  if (form.sent) {
    return (
      <Screen key="sent">
        <SentCard
          {...form.sent}
          willReply={form.canReply && account !== null}
          onAnother={() => change({sent: null})}
        />
      </Screen>
    );
  }
  return (
    <Screen>
      <Card>
        <Title>Написать нам</Title>
        <Muted>Ошибка, идея или вопрос: пишите как есть. {WE_READ}</Muted>
        <Input
          multiline
          aria-label="Текст отзыва"
          placeholder="Что случилось или чего не хватает?"
          maxLength={FEEDBACK_MAX_TEXT}
          // What is typed after the letter has left would vanish with its success.
          readOnly={sending}
          value={form.text}
          onChangeText={text => change({text})}
        />
        <Counter length={form.text.length} />
        <ScreenshotField
          uri={form.imageUri}
          disabled={sending}
          onChange={imageUri => change({imageUri})}
        />
        <TickRow
          on={form.canReply}
          label={MAY_REPLY}
          disabled={sending}
          onPress={() => change({canReply: !form.canReply})}
        >
          <Body>{MAY_REPLY}</Body>
        </TickRow>
        <ReplyLines account={account} />
        <Warning text={form.failure} />
        <Button
          title={sending ? 'Отправляем…' : form.isTried ? 'Повторить' : 'Отправить'}
          disabled={sending || !form.text.trim()}
          onPress={send}
        />
      </Card>
      <TextLink
        role="link"
        title={`Или на почту ${DEVELOPER.email}`}
        onPress={() => openPage(NEW_MAIL)}
      />
    </Screen>
  );
}

function Counter({length}: {length: number}) {
  const palette = usePalette();
  // The colour changes at the limit itself: 3999 characters are still muted, 4000 are not.
  const color = length >= FEEDBACK_MAX_TEXT ? palette.minus : palette.inkMuted;
  return (
    <Text style={[type.small, styles.counter, {color}]}>{`${length} / ${FEEDBACK_MAX_TEXT}`}</Text>
  );
}

function ReplyLines({account}: {account: AccountView | null}) {
  // `submitFeedback` derives the number it sends by the same function, from the account at the
  // time of sending.
  const supportId = supportIdOf(account);
  return (
    <>
      <Muted>
        {account
          ? 'Ответим по номеру или почте вашего аккаунта.'
          : `Ответим по номеру или почте аккаунта. Сейчас вход не выполнен: «Ещё → ${PROFILE_TITLE}».`}
      </Muted>
      {supportId && <Muted>{supportLine(supportId)} - добавим к отзыву сами.</Muted>}
    </>
  );
}

/**
 * `id` is absent when `sendLetter` finds that the letter has already left the draft store, and
 * then the card thanks without a number. `note` tells of a screenshot that was left out.
 */
type SentCardProps = {id?: number; note?: string; willReply: boolean; onAnother: () => void};

function SentCard({id, note, willReply, onAnother}: SentCardProps) {
  return (
    <Card>
      <IconText icon="check" tone="ok" bold>
        {id === undefined ? 'Отзыв отправлен' : `Спасибо! Отзыв №${id} получен`}
      </IconText>
      <Warning text={note} />
      <Muted>
        {willReply ? 'Если понадобится уточнить, ответим по номеру или почте аккаунта.' : WE_READ}
      </Muted>
      <Button title="Готово" onPress={() => leave('/')} />
      <Button title="Написать ещё" kind="secondary" onPress={onAnother} />
    </Card>
  );
}

const styles = StyleSheet.create({
  counter: {textAlign: 'right'},
});
