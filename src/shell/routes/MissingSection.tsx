/*
 * Shows a notice for a path that has a title but no screen yet, and sends any other path on to
 * where an outside link of that form would lead, at worst home.
 */
import {router, Stack, useFocusEffect, useLocalSearchParams, usePathname} from 'expo-router';
import {useCallback} from 'react';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {leave} from '#/ui/navigation/leave';
import {redirectSystemPath} from './outside-links';
import {titleAtPath} from './sections';

/** Answers for every path without a screen: a section still to come says so, all else leads on. */
export function MissingSection() {
  const path = usePathname();
  const {route} = useLocalSearchParams<{route?: string}>();
  const title = titleAtPath(path);
  if (!title) {
    // The pathname comes without its query, yet a notification link names its goal there, so
    // `route` is put back, encoded, before the link is resolved.
    const query = route === undefined ? '' : `?route=${encodeURIComponent(route)}`;
    return <Elsewhere path={redirectSystemPath({path: path + query}) ?? '/'} />;
  }
  return (
    <>
      <Stack.Screen options={{title}} />
      <EmptyScreen
        title="Раздел ещё не готов"
        hint={`«${title}» появится в одном из следующих обновлений.`}
      >
        <Button title="Назад" onPress={() => leave('/')} />
      </EmptyScreen>
    </>
  );
}

function Elsewhere({path}: {path: string}) {
  useFocusEffect(useCallback(() => router.dismissTo(path), [path]));
  return null;
}
