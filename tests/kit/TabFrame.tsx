/*
 * Draws five bottom tabs with the app's own tab bar, header and swipe wrapper, and gives them the
 * same `Records` screen. A delete button there hands its label to `deleteWithUndo` as the key. The
 * label is hidden while it is the pending key, and stays hidden once the callback has pushed it to
 * `deleted`. `UndoBar` stands beside the navigator and not inside a tab, so it does not go away
 * when the tab changes.
 */
import {NavigationContainer} from 'expo-router/react-navigation';
import {createBottomTabNavigator} from 'expo-router/tabs';
import {StyleSheet, View} from 'react-native';
import {GestureHandlerRootView} from 'react-native-gesture-handler';
import {AppHeader} from '#/shell/AppHeader';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import type {IconName} from '#/ui/kit/Icon';
import {Icon} from '#/ui/kit/Icon';
import {Screen} from '#/ui/kit/Screen';
import {TabBar} from '#/ui/tabs/TabBar';
import {TabSwipe} from '#/ui/tabs/TabSwipe';
import {deleteWithUndo} from '#/ui/undo/pending-delete';
import {UndoBar} from '#/ui/undo/UndoBar';
import {useFlushOnBlur, usePendingDelete} from '#/ui/undo/usePendingDelete';

/**
 * The title serves as route name, React key and header text at once, so titles must differ, and
 * `initialRouteName` must repeat one of them letter for letter.
 */
const TABS: [title: string, icon: IconName][] = [
  ['Главная', 'house'],
  ['Объекты', 'layout-grid'],
  ['Работы', 'hammer'],
  ['Склад', 'warehouse'],
  ['Ещё', 'menu'],
];

const Tabs = createBottomTabNavigator();

export function TabFrame() {
  return (
    <GestureHandlerRootView style={styles.fill}>
      <NavigationContainer>
        <Tabs.Navigator
          initialRouteName="Объекты"
          tabBar={props => <TabBar {...props} />}
          screenLayout={({navigation, children}) => (
            <TabSwipe navigation={navigation}>{children}</TabSwipe>
          )}
          screenOptions={({route}) => ({
            animation: 'shift',
            // The title comes from the route's name; the attention line is fixed text, the same
            // over every tab.
            header: () => (
              <AppHeader
                title={route.name}
                attention={{
                  text: '2 к подтверждению · 1 черновик · прайс с ПК · 4 в очереди',
                  accent: true,
                }}
              />
            ),
          })}
        >
          {TABS.map(([title, icon]) => (
            <Tabs.Screen
              key={title}
              name={title}
              component={Records}
              options={{
                tabBarIcon: ({color, size}) => (
                  <Icon name={icon} color={String(color)} size={size} />
                ),
              }}
            />
          ))}
        </Tabs.Navigator>
      </NavigationContainer>
      <UndoBar />
    </GestureHandlerRootView>
  );
}

/**
 * Kept outside the component, so the tabs share it and it outlives a remount. Pushing to it
 * redraws nothing by itself: `Records` sees the new label at its next render.
 */
const deleted: string[] = [];

/**
 * If the pending key goes away without a push to `deleted`, the filter lets the label through
 * again and its button returns.
 */
function Records() {
  useFlushOnBlur();
  const pending = usePendingDelete();
  return (
    <Screen bottom="tabs">
      <ActionTiles
        tiles={['Выработка', 'Приход материала', 'Списание', 'Деньги', 'Отчёт заказчику'].map(
          label => ({icon: 'hammer', label, onPress() {}}),
        )}
      />
      {['выработка за 12.03.2026', 'закупка за 13.03.2026']
        .filter(label => pending?.key !== label && !deleted.includes(label))
        .map(label => (
          <Button
            key={label}
            title={`Удалить: ${label}`}
            kind="danger"
            onPress={() =>
              deleteWithUndo(
                label,
                label,
                () => deleted.push(label),
                () => {},
              )
            }
          />
        ))}
      <View style={styles.tall}>
        <EmptyScreen title="Материал не найден" hint="Возможно, он удалён." />
      </View>
    </Screen>
  );
}

const styles = StyleSheet.create({
  fill: {flex: 1},
  tall: {height: 900},
});
