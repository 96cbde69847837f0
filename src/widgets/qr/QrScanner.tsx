import {useIsFocused} from 'expo-router';
import type {ReactNode} from 'react';
import {useEffect, useState} from 'react';
import {StyleSheet, View} from 'react-native';
import {useSafeAreaInsets} from 'react-native-safe-area-context';
import {useInForeground} from '#/platform/app-state';
import {askToScan, mayScan, QrCamera} from '#/platform/qr-camera';
import {showError} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {spacing} from '#/ui/theme';
import {tellNoAccess} from '#/widgets/photos/take-photo';

type QrScannerProps = {
  /** Says what the camera is needed for, while it isn't allowed. */
  reason: string;
  paused: boolean;
  /** Hears of a code many times a second, as long as it is in sight. */
  onScanned: (text: string) => void;
  /** Stands on a panel over the picture. */
  children: ReactNode;
};

/** A whole screen that reads QR codes; its camera is on only while it is in front. */
export function QrScanner({reason, paused, onScanned, children}: QrScannerProps) {
  const {bottom} = useSafeAreaInsets();
  const isFocused = useIsFocused();
  const isInSight = useInForeground();
  const [isAllowed, setIsAllowed] = useState<boolean | null>(null);
  const [hasFailed, setHasFailed] = useState(false);

  // The user may come back from the phone's settings with the camera allowed.
  useEffect(() => {
    if (isInSight) mayScan().then(may => setIsAllowed(old => old || may), showError);
  }, [isInSight]);

  const ask = async () => {
    if (await askToScan()) setIsAllowed(true);
    else tellNoAccess('camera');
  };

  if (isAllowed === null) return null;
  if (!isAllowed) {
    return (
      <EmptyScreen title="Нужен доступ к камере" hint={reason}>
        <Button title="Разрешить камеру" onPress={() => void ask().catch(showError)} />
      </EmptyScreen>
    );
  }
  if (hasFailed) {
    return (
      <EmptyScreen title="Камера не включилась" hint="Её нет или она занята другим приложением.">
        <Button title="Ещё раз" onPress={() => setHasFailed(false)} />
      </EmptyScreen>
    );
  }
  return (
    <View style={[styles.screen, {paddingBottom: bottom + spacing.lg}]}>
      {isFocused && isInSight && (
        <View style={StyleSheet.absoluteFill}>
          <QrCamera paused={paused} onScanned={onScanned} onFailed={() => setHasFailed(true)} />
        </View>
      )}
      <Card>{children}</Card>
    </View>
  );
}

const styles = StyleSheet.create({
  screen: {flex: 1, justifyContent: 'flex-end', padding: spacing.md, backgroundColor: 'black'},
});
