/*
 * Asks one question, where the user heard of the app, and closes after the answer or the skip has
 * reached the server. Every choice goes through `send`, which shares one busy flag and one error
 * line. Only 'other' takes two steps: it opens a note field first and is sent by that field's own
 * button.
 */
import {Stack} from 'expo-router';
import {useRef, useState} from 'react';
import {StyleSheet} from 'react-native';
import {appDb, seedDeps} from '#/db/app-db';
import {keloClient} from '#/server/clients';
import {useBusy} from '#/ui/hooks/useBusy';
import {Button} from '#/ui/kit/Button';
import {Card, Gap} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {SheetHeader} from '#/ui/kit/SheetHeader';
import {Body, Muted} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {SourceAnswer} from './source-survey';
import {answerSource, NOTE_MAX, SOURCE_OPTIONS} from './source-survey';

const QUESTION = 'Откуда узнали о Varnek?';

export function SourceSheet() {
  const {isCurrent} = useWorkspaceActions();
  const [noteOpen, setNoteOpen] = useState(false);
  const [note, setNote] = useState('');
  const [failed, setFailed] = useState(false);
  const [sending, run] = useBusy();
  // The sheet takes a moment to close.
  const answered = useRef(false);
  const send = (answer: SourceAnswer) =>
    run(async () => {
      // Drops a press made after an answer was accepted but before the sheet is gone. A ref is
      // read at its current value, where state would wait for the next render.
      if (answered.current) return;
      setFailed(false);
      try {
        // The note is passed with each answer, but `answerSource` drops it unless the answer is
        // 'other', so text left in the field can't go out with another choice.
        await answerSource(appDb, keloClient(), seedDeps, answer, note);
        answered.current = true;
        // The user may have moved on to another workspace during the request, and must not be
        // navigated from here then.
        if (isCurrent()) leave('/');
      } catch {
        // `answered` is still false and the question has not been marked as asked, so the user can
        // press again now or be asked another time.
        setFailed(true);
      }
    });
  return (
    <Screen>
      <Stack.Screen options={{title: QUESTION}} />
      <SheetHeader title={QUESTION} />
      <Muted>Один вопрос - так мы поймём, где нас находят. Можно пропустить.</Muted>
      <Card style={styles.answers}>
        {SOURCE_OPTIONS.map(({key, title}) => (
          <ListItem
            key={key}
            title={title}
            onPress={() => (key === 'other' ? setNoteOpen(true) : send(key))}
          />
        ))}
      </Card>
      {noteOpen && (
        <Card>
          <Field
            label="Где именно? (необязательно)"
            value={note}
            onChangeText={setNote}
            placeholder="Например, на выставке"
            maxLength={NOTE_MAX}
            autoFocus
          />
          <Gap />
          <Button title="Отправить" disabled={sending} onPress={() => send('other')} />
        </Card>
      )}
      {failed && <Body danger>Не получилось отправить - нет связи. Спросим в другой раз.</Body>}
      <Button title="Пропустить" kind="secondary" disabled={sending} onPress={() => send('skip')} />
    </Screen>
  );
}

const styles = StyleSheet.create({
  // Leaves room for the error line on the first screenful.
  answers: {gap: 0, paddingVertical: 0},
});
