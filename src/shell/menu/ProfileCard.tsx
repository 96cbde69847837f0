import {useFocusEffect} from 'expo-router';
import {useCallback, useEffect, useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {getSetting, setSetting} from '#/db/settings';
import {onBackground} from '#/platform/app-state';
import {attempt} from '#/ui/errors/show-error';
import {useLatest} from '#/ui/hooks/useLatest';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted, Title} from '#/ui/kit/Text';

/** The performer as customer reports name him. */
export function ProfileCard() {
  const [saved, setSaved] = useState(() => ({
    name: getSetting(appDb, 'profile_name') ?? '',
    phone: getSetting(appDb, 'profile_phone') ?? '',
  }));
  const [name, setName] = useState(saved.name);
  const [phone, setPhone] = useState(saved.phone);
  const typed = {name: name.trim(), phone: phone.trim()};
  const unsaved = typed.name !== saved.name || typed.phone !== saved.phone;

  const save = () => {
    const stored = attempt(() => {
      setSetting(appDb, 'profile_name', typed.name, seedDeps);
      setSetting(appDb, 'profile_phone', typed.phone, seedDeps);
    });
    if (stored) setSaved(typed);
  };
  useWhenLeft(() => {
    if (unsaved) save();
  });
  return (
    <Card>
      <Title>Профиль</Title>
      <Field label="Имя (в шапку отчёта)" value={name} onChangeText={setName} />
      <Field label="Телефон" value={phone} onChangeText={setPhone} keyboardType="phone-pad" />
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
  const latest = useLatest(act);
  useFocusEffect(useCallback(() => () => latest.current(), [latest]));
  useEffect(() => onBackground(() => latest.current()), [latest]);
}
