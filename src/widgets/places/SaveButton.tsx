import {useMemo, useState} from 'react';
import {isBeforeObject} from '#/ledger/objects/objects';
import {isPlaceLive} from '#/ledger/objects/place-to-store';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import {useTableVersion} from '#/ui/hooks/useTableVersion';
import {Button} from '#/ui/kit/Button';
import type {IconName} from '#/ui/kit/Icon';
import {Body} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {ChosenPlace} from './place-options';

type SaveButtonProps = {
  title: string;
  icon?: IconName;
  disabled: boolean;
  onPress: () => void;
  /** Where the record will stand. */
  place: ChosenPlace;
  /** On which it was done or paid. */
  day?: string | null;
  isPayment?: boolean;
  /** When the paper was that the day was read on. */
  photographed?: string | null;
  /** Why it can't be saved whatever is typed. */
  refusal?: string | null;
};

/** The main button of a record's form. Once its object is deleted or closed, a word about that stands there. */
export function SaveButton({
  place,
  day,
  isPayment,
  photographed,
  refusal,
  onPress,
  ...button
}: SaveButtonProps) {
  const db = useWorkspaceDb();
  const version = useTableVersion(['objects']);
  // eslint-disable-next-line react-hooks/exhaustive-deps -- the last one says when to read again
  const isLive = useMemo(() => isPlaceLive(db, place), [db, place, version]);
  // A record that only moves to a younger object has the right day.
  const [openedWith] = useState(day);
  if (!isLive) return <Body danger>Объект удалён - выберите другой.</Body>;
  if (refusal) return <Body danger>{refusal}</Body>;
  const ask = () =>
    askAboutDay(day, onPress, isPayment ? 'payment' : 'record', {
      photographed,
      isEarly: Boolean(place && day && day !== openedWith && isBeforeObject(db, place, day)),
    });
  return <Button {...button} onPress={ask} />;
}
