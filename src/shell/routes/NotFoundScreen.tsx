/*
 * Resolves an unmatched path as an outside link and goes there, or says that there is no such
 * screen. Unlike a link from the system, an unknown path isn't sent home.
 */
import type {Href} from 'expo-router';
import {router, useFocusEffect, useLocalSearchParams, usePathname} from 'expo-router';
import {useCallback} from 'react';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {linkedPath} from './outside-links';

/** Answers for every path without a screen. In the browser a notification's link arrives here too. */
export function NotFoundScreen() {
  const path = usePathname();
  const {route} = useLocalSearchParams<{route?: string}>();
  // Rebuilds the link from its parts: `/notify` with the route `/object/a1` becomes
  // `/notify?route=%2Fobject%2Fa1`, which leads to `/object/a1`.
  const query = route === undefined ? '' : `?route=${encodeURIComponent(route)}`;
  const target = linkedPath(path + query);
  return target ? <Elsewhere path={target} /> : <NoSuchScreen />;
}

export function NoSuchScreen() {
  return (
    <EmptyScreen title="Такого экрана нет" hint="Ссылка устарела или в ней опечатка.">
      <Button title="На главную" onPress={() => router.dismissTo('/')} />
    </EmptyScreen>
  );
}

function Elsewhere({path}: {path: string}) {
  useFocusEffect(useCallback(() => router.dismissTo(path as Href), [path]));
  return null;
}
