/*
 * Lets the owner set the name that workers see. The saved value comes from the parent and the
 * typed text is held here; saving hands the text up with a callback that marks it as saved. Both
 * the button and the messages depend on how the text compares with the value.
 */
import {useState} from 'react';
import {useTextOf} from '#/crews/useTextOf';
import {OWNER_NAME_MAX} from '#/ledger/crews/owner-name';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';

/** Leaves room for blanks that saving takes out. */
const LONGEST_TEXT = OWNER_NAME_MAX + 20;

type OwnerNameCardProps = {
  /** Undefined while it isn't known yet. */
  value: string | null | undefined;
  /**
   * True while the owner's team is at some work, which need not be the saving of this name.
   */
  busy: boolean;
  onSave: (text: string, done: () => void) => void;
};

export function OwnerNameCard({value, busy, onSave}: OwnerNameCardProps) {
  // Null and undefined both start as empty text, but are told apart below: null shows the notice
  // that no name is set, while undefined keeps the button off.
  const [text, setText] = useTextOf(value ?? '');
  const [isSaved, setIsSaved] = useState(false);
  // Blanks at the ends don't matter: with "Бригада" saved, "Бригада " is the same and can't be
  // saved. Empty text never equals null, which is why the next line also asks for text that isn't
  // blank.
  const isSame = text.trim() === value;
  useLossQuestion(text.trim() !== '' && !isSame);
  return (
    <Card>
      <Title>Имя для бригады</Title>
      <Field
        label="Компания или ваше имя - его видят работники"
        placeholder="например, Сергей Орлов"
        value={text}
        maxLength={LONGEST_TEXT}
        onChangeText={typed => {
          setText(typed);
          // Any typing ends the message, and typing the saved name again doesn't bring it back. It
          // needs both this flag and a value that matches the text, so it waits until the parent
          // passes in the new name.
          setIsSaved(false);
        }}
      />
      {value === null && (
        <Muted>Пока не задано: работники видят просто «Объект бригады», без вашего имени.</Muted>
      )}
      {isSaved && isSame && <Body>Сохранено. Работники увидят имя при следующем обновлении.</Body>}
      <Button
        title="Сохранить"
        disabled={busy || value === undefined || !text.trim() || isSame}
        onPress={() => onSave(text, () => setIsSaved(true))}
      />
    </Card>
  );
}
