/*
 * Edits the name and phone that go into the header of a report. What is shown is the stored values
 * overlaid with whatever has been typed since the last save, so the database stays the source and
 * the component holds only the difference. Saving happens on the button, and also when the screen
 * is left with unsaved changes.
 */
import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {getSetting, setSetting} from '#/db/settings';
import {onBackground} from '#/platform/app-state';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useLatest} from '#/ui/hooks/useLatest';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted, Title} from '#/ui/kit/Text';

/** The performer as customer reports name him. */
export function ProfileCard() {
  // A new number of the account comes from the screen above.
  const [saved] = useDbQuery(() => ({
    name: getSetting(appDb, 'profile_name') ?? '',
    phone: getSetting(appDb, 'profile_phone') ?? '',
  }));
  // Holds just the touched fields; {} means the card shows what is stored. Typing a name leaves
  // the phone absent here, so a phone that changes in the database still appears.
  const [entered, setEntered] = useState<Partial<typeof saved>>({});
  const enter = (text: typeof entered) => setEntered(old => ({...old, ...text}));
  const {name, phone} = {...saved, ...entered};
  const typed = {name: name.trim(), phone: phone.trim()};
  // Compares trimmed text, so 'Иван ' over a stored 'Иван' is no change and the button stays
  // disabled.
  const unsaved = typed.name !== saved.name || typed.phone !== saved.phone;

  const save = () => {
    const stored = attempt(() => {
      setSetting(appDb, 'profile_name', typed.name, seedDeps);
      setSetting(appDb, 'profile_phone', typed.phone, seedDeps);
    });
    // If the write fails, the typed text stays in the fields and still counts as unsaved.
    if (stored) setEntered({});
  };
  useWhenLeft(() => {
    if (unsaved) save();
  });
  return (
    <Card>
      <Title>Профиль</Title>
      <Field
        label="Имя (в шапку отчёта)"
        value={name}
        onChangeText={typedName => enter({name: typedName})}
      />
      <Field
        label="Телефон"
        value={phone}
        onChangeText={typedPhone => enter({phone: typedPhone})}
        keyboardType="phone-pad"
      />
      <Button
        title={unsaved || saved.name === '' ? 'Сохранить профиль' : 'Сохранено ✓'}
        disabled={!unsaved}
        onPress={save}
      />
      {!unsaved && saved.name !== '' && (
        <Muted>Имя и телефон попадут в шапку следующего отчёта.</Muted>
      )}
    </Card>
  );
}

/** Also when another screen covers this one, or another app does: the phone may end this one then. */
function useWhenLeft(act: () => void): void {
  // Both subscriptions outlive many renders, so they call through the ref to get the newest act; a
  // captured one would save old text.
  const latest = useLatest(act);
  useFocusEffect(useCallback(() => () => latest.current(), [latest]));
  useEffect(() => onBackground(() => latest.current()), [latest]);
}
