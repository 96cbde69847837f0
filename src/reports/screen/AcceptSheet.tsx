/*
 * Lets the user type a day, starting from today, and passes it to onAccept once acceptanceDate
 * makes a date of it. The button stays disabled while there is no such date.
 */
import {useRef} from 'react';
import {toIsoDate} from '#/domain';
import type {AcceptanceSheet} from '#/reports/sending/acceptance';
import {acceptanceDate} from '#/reports/sending/acceptance';
import {DateField} from '#/ui/dates/DateField';
import {useRuDate} from '#/ui/dates/useRuDate';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Button} from '#/ui/kit/Button';
import {Body, Muted, Warning} from '#/ui/kit/Text';

type AcceptSheetProps = AcceptanceSheet & {
  onAccept: (date: string) => void;
  onClose: () => void;
};

/** Asks for the day on which the customer accepted. Mount it only while it is open. */
export function AcceptSheet({title, text, warning, onAccept, onClose}: AcceptSheetProps) {
  const today = toIsoDate(new Date());
  const day = useRuDate(today);
  const date = acceptanceDate(day.text, today);
  const accepted = useRef(false);
  const accept = () => {
    // A ref changes at once, without a render, so a quick second press stops here instead of
    // accepting twice. It is never reset, which is why each opening needs a fresh mount.
    if (!date || accepted.current) return;
    accepted.current = true;
    onAccept(date);
  };
  return (
    <BottomSheet name={title} onClose={onClose}>
      <Body bold>{title}</Body>
      <Warning text={warning} />
      <Muted>{text}</Muted>
      <DateField label="Когда принял" state={day} max={today} />
      <Button title="Принят" disabled={!date} onPress={accept} />
      <Button title="Отмена" kind="secondary" onPress={onClose} />
    </BottomSheet>
  );
}
