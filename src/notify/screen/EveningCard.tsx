/*
 * Draws the card with the switches for the phone's own reminders. A switch reads its state from
 * the database through a query and writes a change back as a setting. Once that is written, the
 * reminders are brought in step with it.
 */
import {appDb, seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import {setSetting} from '#/db/settings';
import {buyReminderOn} from '#/notify/buy-reminder';
import {eveningReminderOn} from '#/notify/evening-reminder';
import {updateReminders} from '#/notify/reminders';
import {reminders} from '#/platform/reminders';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';

export function EveningCard() {
  return (
    <Card>
      <Title>Напоминания</Title>
      <Muted>Только на этом телефоне, работают и без интернета.</Muted>
      <ReminderToggle
        label="Напоминать о чеках вечером"
        hint="В 19:00, если в этот день была выработка, а чеков нет: «Сегодня что-то докупал?». Уведомление на телефоне, без интернета."
        setting="evening_reminder"
        isOn={eveningReminderOn}
      />
      <ReminderToggle
        label="Напоминать, что купить завтра"
        hint="В 20:00, если в списке «Склад → Купить» есть позиции на завтра: что купить самому и что привозит заказчик."
        setting="buy_reminder"
        isOn={buyReminderOn}
      />
      {!reminders.areShown && <Muted>В браузере напоминания не приходят.</Muted>}
    </Card>
  );
}

type ReminderToggleProps = {
  label: string;
  hint: string;
  /**
   * Goes as a pair with isOn, which has to read the same key that is written here, or the switch
   * wouldn't follow its own change.
   */
  setting: string;
  isOn: (db: Database) => boolean;
};

function ReminderToggle({label, hint, setting, isOn}: ReminderToggleProps) {
  const [on] = useDbQuery(() => isOn(appDb));
  const change = (next: boolean) => {
    // The write comes first, since updateReminders is told nothing of the new value and works from
    // the database. After a failed write the schedule stays as it was.
    if (attempt(() => setSetting(appDb, setting, next ? '1' : '0', seedDeps))) updateReminders();
  };
  return <Toggle label={label} hint={hint} value={on} onChange={change} />;
}
