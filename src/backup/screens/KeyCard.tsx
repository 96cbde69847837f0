/*
 * Shows the recovery key in full, offers to send it as a message and waits for the user to say
 * that it is saved. Sending and confirming are separate steps: only the second button calls
 * onDone, so sending the message alone does not count as having saved the key.
 */
import {sendText} from '#/ui/dialogs/send-text';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';

export function KeyCard({keyText, onDone}: {keyText: string; onDone: () => void}) {
  const send = () =>
    sendText(`Ключ восстановления Zurade Doda: ${keyText}\nХраните отдельно от телефона.`);
  return (
    <WarnCard>
      <Title>Ключ восстановления</Title>
      <Body bold>{keyText}</Body>
      <Muted>
        Сохраните его сейчас - больше он не покажется. Потеряете телефон - на новом введёте этот
        ключ и получите данные. Без ключа копию не открыть никому, и нам тоже. Где сохранили ключ,
        там и доступ к копии: лучше в «Избранное» мессенджера или менеджер паролей, не в общий чат.
      </Muted>
      <Button title="Отправить себе" onPress={send} />
      <Button title="Я сохранил ключ" kind="secondary" onPress={onDone} />
    </WarnCard>
  );
}
