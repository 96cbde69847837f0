/*
 * Builds the root of the app and decides what may be drawn at each stage of the start. RootLayout
 * gathers the state of the database and the fonts, and Root turns it into an error, a spinner or
 * the app itself. Preferences, the background work and the hosts mount only in the last case, so
 * they can count on an open database.
 */
import {ThemeProvider} from 'expo-router';
import {useEffect} from 'react';
import {ActivityIndicator, StatusBar, StyleSheet, Text, View} from 'react-native';
import {GestureHandlerRootView} from 'react-native-gesture-handler';
import {foregroundBehavior} from '#/notify/push/foreground';
import {presentInForeground} from '#/platform/notifications';
import {hideSplash} from '#/platform/splash';
import {TeamHost} from '#/team/hosts/TeamHost';
import {useWindowTheme} from '#/ui/hooks/useWindowTheme';
import {Column} from '#/ui/kit/Column';
import {spacing, type, useIsLight, usePalette} from '#/ui/theme';
import {useOtaChecks} from '#/update/script/app-script';
import {AppStack} from './AppStack';
import {useBackgroundWork} from './background-work';
import {hosts} from './hosts';
import {Preferences} from './Preferences';
import type {DatabaseReadiness} from './start-database';
import {useDatabaseReady} from './useDatabaseReady';
import {useFontsReady} from './useFontsReady';
import {useNavigationTheme} from './useNavigationTheme';

// Before anything is drawn: a notification that comes before there is a handler isn't shown.
presentInForeground(foregroundBehavior);

export function RootLayout() {
  // Also when the database does not open: a newer script may be what mends it.
  useOtaChecks();
  // Database and fonts get ready independently, and Root waits for both.
  const database = useDatabaseReady();
  const fontsReady = useFontsReady();
  return (
    <GestureHandlerRootView style={styles.fill}>
      <Root database={database} fontsReady={fontsReady} />
    </GestureHandlerRootView>
  );
}

type RootProps = {database: DatabaseReadiness; fontsReady: boolean};

function Root({database, fontsReady}: RootProps) {
  // Comes before the check of the fonts, so a failed database is reported even if the fonts are
  // not ready.
  if (database.status === 'error') return <StartError message={database.message} />;
  if (database.status === 'loading' || !fontsReady) return <Waiting />;
  return (
    <Preferences>
      <Column>
        <App />
      </Column>
    </Preferences>
  );
}

/**
 * A component of its own below Preferences, because its hooks read the theme that Preferences
 * provides; called in Root they would miss the user's choice.
 */
function App() {
  // Its effects use the database, which is ready by the time App mounts.
  useBackgroundWork();
  useWindowTheme();
  const isLight = useIsLight();
  // The hosts follow AppStack among the children, so that what they draw lies over the screens.
  // Their list never changes, which makes the index a stable key.
  return (
    <ThemeProvider value={useNavigationTheme()}>
      <StatusBar barStyle={isLight ? 'dark-content' : 'light-content'} />
      <TeamHost>
        <AppStack />
        {hosts.map((Host, index) => (
          <Host key={index} />
        ))}
      </TeamHost>
    </ThemeProvider>
  );
}

// These two follow the phone's own theme: the user's choice lies in the database.

function Waiting() {
  const {bg, accent} = usePalette();
  return (
    <View style={[styles.waiting, {backgroundColor: bg}]}>
      <ActivityIndicator color={accent} />
    </View>
  );
}

function StartError({message}: {message: string}) {
  const {bg, danger} = usePalette();
  // The app's screens don't mount after a failed start, so the splash is hidden from here;
  // otherwise it could go on covering the message.
  useEffect(hideSplash, []);
  return (
    <View style={[styles.waiting, {backgroundColor: bg}]}>
      <Text style={[type.body, styles.message, {color: danger}]}>
        {`Не удалось открыть базу.\n${message}`}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  fill: {flex: 1},
  waiting: {flex: 1, alignItems: 'center', justifyContent: 'center', padding: spacing.lg},
  message: {maxWidth: 420, textAlign: 'center'},
});
