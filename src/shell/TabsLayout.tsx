/*
 * Lays out the tabs with a shared header, tab bar and swipe, or sends a user who is not onboarded
 * to the wizard. The layout reads two counts from the workspace database and passes them to the
 * tab header, which joins them with the attention counts into one chip. The onboarding check is a
 * plain read during render, so ToOnboarding has to force a new render once the check passes.
 */
import {router, useFocusEffect} from 'expo-router';
import {Tabs} from 'expo-router/js-tabs';
import {useCallback, useReducer} from 'react';
import {useBehindAccount} from '#/backup/screens/BehindAccountCard';
import {appDb} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {changedBills, leftBehind} from '#/entry/object/what-waits';
import {isOnboarded} from '#/ledger/trades/onboarding';
import {attentionChip} from '#/server/attention/attention';
import {useAttentionCounts} from '#/server/attention/attention-counts';
import {ScreenBoundary} from '#/ui/errors/ScreenBoundary';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {TabBar} from '#/ui/tabs/TabBar';
import {TabSwipe} from '#/ui/tabs/TabSwipe';
import {usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {AppHeader} from './AppHeader';
import {TabsPrepared} from './TabsPrepared';

const TABS: readonly {name: string; title: string; icon: IconName}[] = [
  {name: 'index', title: 'Главная', icon: 'house'},
  {name: 'objects', title: 'Объекты', icon: 'building-2'},
  {name: 'output', title: 'Работы', icon: 'hammer'},
  {name: 'warehouse', title: 'Склад', icon: 'warehouse'},
  {name: 'more', title: 'Ещё', icon: 'menu'},
];

export function TabsLayout() {
  const {bg} = usePalette();
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const db = useWorkspaceDb();
  const [onClosed] = useDbQuery(() => leftBehind(db, toIsoDate(new Date())).length, [db], {
    untilSettled: 0,
  });
  const [changed] = useDbQuery(() => changedBills(db).length, [db], {untilSettled: 0});
  // This return stands below the hooks, because React needs the same hooks in the same order
  // before and after onboarding.
  if (!isOnboarded(appDb)) return <ToOnboarding onReturn={drawAgain} />;
  return (
    <Tabs
      tabBar={props => (
        <>
          <TabBar {...props} />
          <TabsPrepared navigation={props.navigation} />
        </>
      )}
      screenLayout={({navigation, children}) => (
        <TabSwipe navigation={navigation}>
          <ScreenBoundary>{children}</ScreenBoundary>
        </TabSwipe>
      )}
      screenOptions={{
        animation: 'shift',
        sceneStyle: {backgroundColor: bg},
        header: ({options, route}) => (
          <TabHeader title={options.title ?? route.name} onClosed={onClosed} changed={changed} />
        ),
      }}
    >
      {TABS.map(({name, title, icon}) => (
        <Tabs.Screen
          key={name}
          name={name}
          options={{
            title,
            tabBarIcon: ({color, size}) => <Icon name={icon} color={String(color)} size={size} />,
          }}
        />
      ))}
    </Tabs>
  );
}

type TabHeaderProps = {title: string; onClosed: number; changed: number};

/**
 * The hooks are called in this component, so new attention counts redraw the header and not the
 * whole layout.
 */
function TabHeader({title, onClosed, changed}: TabHeaderProps) {
  const chip = attentionChip(useAttentionCounts(), onClosed, changed);
  return <AppHeader title={title} attention={useBehindAccount() ? null : chip} />;
}

/** A wizard that was opened by its address lies over the tabs, and they come back to life here. */
function ToOnboarding({onReturn}: {onReturn: () => void}) {
  // The effect runs each time this screen gets the focus, not just on mount, so the check is made
  // again once a wizard lying above it has closed. replace puts the wizard in this screen's place,
  // so going back does not lead here and straight into the wizard again.
  useFocusEffect(
    useCallback(() => {
      if (isOnboarded(appDb)) onReturn();
      else router.replace('/onboarding');
    }, [onReturn]),
  );
  return null;
}
