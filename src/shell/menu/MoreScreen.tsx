/*
 * Draws the menu tab: the profile row, two wide plaques, then three groups of rows. Most presses
 * push a route, while the help page goes through openPage and the channels through openChannel.
 * The only thing read from the database is the profile name, which comes from the app's own
 * database and not from a workspace. Pulling the screen down runs the shared refresh, with no
 * extra work added here.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import {appDb} from '#/db/app-db';
import {getSetting} from '#/db/settings';
import {HELP_URL} from '#/domain/maker';
import {versionLabel} from '#/platform/app-info';
import {PROFILE_TITLE} from '#/server/identity/account-texts';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Icon} from '#/ui/kit/Icon';
import {LetterAvatar} from '#/ui/kit/LetterAvatar';
import type {MenuRow} from '#/ui/kit/MenuGroup';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {PressRow} from '#/ui/kit/PressRow';
import {Screen} from '#/ui/kit/Screen';
import {openPage} from '#/ui/navigation/open-page';
import {spacing, type, usePalette} from '#/ui/theme';
import {CHANNELS, openChannel} from './channels';
import {Plaque} from './Plaque';

/**
 * Built once when the module loads, which is enough because CHANNELS is a constant. A channel
 * filtered out there for want of an address gets no row here.
 */
const CHANNEL_ROWS = CHANNELS.map((channel): MenuRow => ({
  icon: 'message-circle',
  title: channel.title,
  hint: channel.hint,
  onPress: () => openChannel(channel),
}));

export function MoreScreen() {
  // An empty name counts as none: the profile card can store '' after trimming, and ?? would let
  // that through and leave the row without a title. With || the row then reads 'Профиль'.
  const [name] = useDbQuery(() => getSetting(appDb, 'profile_name') || 'Профиль');
  const refresh = useScreenRefresh();
  // Shared by the plaque at the top and the row further down, so both open the feedback form with
  // the same origin, 'menu'.
  const writeToUs = () => router.push({pathname: '/feedback', params: {screen: 'menu'}});
  // Stays inside the component because one row needs writeToUs, and the version in the last hint
  // is asked for on each render.
  const rest: MenuRow[] = [
    {
      icon: 'sparkles',
      title: 'Ассистент',
      hint: 'спросите своими словами про деньги и данные',
      onPress: () => router.push('/assistant'),
    },
    {
      icon: 'circle-help',
      title: 'Справка',
      hint: 'все возможности по шагам',
      onPress: () => openPage(HELP_URL),
    },
    {
      icon: 'message-circle',
      title: 'Написать нам',
      hint: 'ошибка, идея или вопрос, можно со скриншотом',
      onPress: writeToUs,
    },
    {
      icon: 'book-open',
      title: 'О приложении',
      hint: `версия ${versionLabel()}, оферта, политика`,
      onPress: () => router.push('/menu/about'),
    },
  ];
  return (
    <Screen bottom="tabs" onRefresh={refresh}>
      <ProfileRow name={name} />
      <Plaque
        caption="Нужна помощь?"
        title="Напишите нам"
        hint="ошибка, идея, вопрос"
        onPress={writeToUs}
      />
      <Plaque
        icon="users"
        caption="Совместный доступ"
        title="Бригада"
        hint="объекты, участники и синхронизация"
        onPress={() => router.push('/brigade')}
      />
      <MenuGroup
        rows={[
          {
            icon: 'library',
            title: 'Справочники',
            hint: 'прайс, нормы расхода, бланки, расходка',
            onPress: () => router.push('/menu/refs'),
          },
          {
            icon: 'wallet',
            title: 'Деньги ДДС',
            hint: 'приход и расход по месяцам',
            onPress: () => router.push('/cash'),
          },
          {
            icon: 'database',
            title: 'Данные и копии',
            hint: 'резервная копия, корзина, проверка',
            onPress: () => router.push('/menu/data'),
          },
          {
            icon: 'bell',
            title: 'Уведомления',
            hint: 'бригада, вход с компьютера, напоминания',
            onPress: () => router.push('/menu/notifications'),
          },
          {
            icon: 'settings',
            title: 'Настройки',
            hint: 'тема, размер текста, вибро',
            onPress: () => router.push('/menu/settings'),
          },
        ]}
      />
      <MenuGroup rows={rest} />
      <MenuGroup rows={CHANNEL_ROWS} />
    </Screen>
  );
}

/**
 * Takes the name with its fallback already applied, so it has no empty case to handle. The letter
 * avatar is drawn from the same string, which means a nameless profile gets the avatar of the word
 * 'Профиль'.
 */
function ProfileRow({name}: {name: string}) {
  const palette = usePalette();
  // Used twice: as the visible second line and, after the name, in the label of the whole row.
  const hint = `${PROFILE_TITLE} · вход в аккаунт`;
  return (
    <PressRow
      label={`${name}. ${hint}`}
      onPress={() => router.push('/menu/profile')}
      style={styles.profile}
    >
      <LetterAvatar name={name} size={52} />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={[type.heading, {color: palette.ink}]}>
          {name}
        </Text>
        <Text style={[type.small, {color: palette.bronzeLink}]}>{hint}</Text>
      </View>
      <Icon name="chevron-right" size={20} color={palette.inkMuted} />
    </PressRow>
  );
}

/**
 * The texts take the width left between the avatar and the chevron, so a long name is cut to one
 * line and does not push the chevron off the row.
 */
const styles = StyleSheet.create({
  profile: {flexDirection: 'row', alignItems: 'center', gap: 14, minHeight: 60},
  texts: {flex: 1, gap: spacing.xs / 2},
});
