/*
 * Shows one part of the UI kit at a time, under a theme and text settings that can be changed on
 * the page itself. `KitPage` holds these in state and hands them down by context; `TextPrefs`,
 * inside the controls, writes back through the same contexts, and the whole page renders again.
 * The samples keep what little state they need to themselves and answer presses with alerts or not
 * at all. The parts that work with the database sit inside the personal workspace, the plain ones
 * outside it.
 */
import {useState} from 'react';
import {SafeAreaProvider} from 'react-native-safe-area-context';
import {appDb} from '#/db/app-db';
import {formatRub, parseQty} from '#/domain';
import {appAlert} from '#/ui/dialogs/app-alert';
import {DialogHost} from '#/ui/dialogs/DialogHost';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Card, Gap} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {Fab} from '#/ui/kit/Fab';
import {Field} from '#/ui/kit/Field';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {ListItem} from '#/ui/kit/ListItem';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Money} from '#/ui/kit/Money';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {ShareBar} from '#/ui/kit/ShareBar';
import {StatGrid} from '#/ui/kit/StatGrid';
import {StepSlider} from '#/ui/kit/StepSlider';
import {Body, IconText, Muted, StatusBadge, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import type {TextWeight, ThemeMode} from '#/ui/theme';
import {
  applyTextPrefs,
  TEXT_SIZES,
  THEME_MODES,
  ThemeModeContext,
  UiPrefsContext,
  usePalette,
  useUiPrefs,
} from '#/ui/theme';
import {PersonalWorkspaceProvider} from '#/ui/workspace/context';
import {Choosers, Forms} from './Choosers';
import {CrewMarks} from './CrewMarks';
import {Photos} from './Photos';
import {TabFrame} from './TabFrame';

/**
 * Used in the figures, the controls and the lists alike, so a shorter text here would weaken the
 * check of wrapping in all three.
 */
const LONG_OBJECT = 'Реконструкция административно-производственного корпуса на Краснопролетарской';
/**
 * Also the starting value of an editable field and part of a dialog title, so it meets narrow
 * places as well as wide ones.
 */
const LONG_MATERIAL = 'Кабель силовой ВВГнг(А)-LS 5×16 мм² 0,66 кВ чёрный, бухта 100 м';

/**
 * The order is that of the slider: step 0 is 'regular', step 2 is 'bold'. The same array turns a
 * weight into a step and back.
 */
const WEIGHTS: TextWeight[] = ['regular', 'medium', 'bold'];

/**
 * Each name needs its own branch in `KitPage`. One without a branch would still compile, and the
 * page would come out empty.
 */
type KitPart =
  'figures' | 'controls' | 'lists' | 'choosers' | 'forms' | 'crews' | 'photos' | 'tabs';
/**
 * Theme, size and weight are starting values only. State takes over after the first render, so new
 * props on a mounted page change nothing but `part`; for another theme from outside the page has
 * to be mounted anew.
 */
type KitPageProps = {part: KitPart; theme: ThemeMode; size: number; weight: TextWeight};

/** Every component of the kit with the longest texts it has to bear. */
export function KitPage({part, theme, size, weight}: KitPageProps) {
  const [mode, setMode] = useState(theme);
  // Starts from the surrounding preferences and replaces size and weight. The spread also carries
  // the outer `set`, which is why the provider below names its own `set` after the spread.
  const [prefs, setPrefs] = useState({...useUiPrefs(), scale: size, weight});
  // Called while rendering, before React goes on to the children, so they already find the new
  // settings. In an effect it would come only after they had rendered with the old ones.
  applyTextPrefs(prefs.scale, prefs.weight);
  // `set` merges a partial change into the latest state: a change of weight alone keeps the scale,
  // and two changes in a row both count. `DialogHost` stands inside the theme and text contexts,
  // so dialogs can follow them too, whichever part is shown.
  return (
    <SafeAreaProvider>
      <ThemeModeContext value={{mode, setMode}}>
        <UiPrefsContext value={{...prefs, set: changed => setPrefs(old => ({...old, ...changed}))}}>
          {part === 'figures' && <Figures />}
          {part === 'controls' && <Controls />}
          {part === 'lists' && <Lists />}
          <PersonalWorkspaceProvider db={appDb} account={1}>
            {part === 'choosers' && <Choosers />}
            {part === 'forms' && <Forms />}
            {part === 'crews' && <CrewMarks />}
            {part === 'photos' && <Photos />}
            {part === 'tabs' && <TabFrame />}
          </PersonalWorkspaceProvider>
          <DialogHost />
        </UiPrefsContext>
      </ThemeModeContext>
    </SafeAreaProvider>
  );
}

/**
 * Holds no state, so what it shows depends on the theme and text settings alone. The amounts cover
 * both signs and several lengths, and the second `ShareBar` gets 1.5, a share above the whole, to
 * show how the bar bears it.
 */
function Figures() {
  // Read here and not in `KitPage`, because a hook sees only the providers above its own
  // component, and the theme's provider is in what `KitPage` returns.
  const palette = usePalette();
  // The two grids show labels above and below the value. In the first one only the middle cell has
  // a press handler, so pressable and plain cells can be compared side by side.
  return (
    <Screen>
      <Title>Заработано за месяц</Title>
      <Card>
        <Money value={formatRub(1234567890)} caption="+50 % к сентябрю" />
        <Money value={formatRub(-123456789)} size="lg" />
        <Money value={formatRub(98765)} size="lg" tone="plus" />
        <Row label="Материал заказчика, переданный на объект" value={formatRub(1234567850)} />
        <Row label="Долг" value={formatRub(-500000)} tone="minus" strong />
        <Row label="Остаток" value="1 234,125 м" />
        <Row label="в том числе доставка" value={formatRub(150050)} secondary />
        <ShareBar share={0.35} />
        <ShareBar share={1.5} color={palette.plus} />
      </Card>
      <StatGrid
        cells={[
          {label: 'Заработано', value: formatRub(12345678901)},
          {label: 'Мы должны (аванс)', value: formatRub(-34567850), tone: 'minus', onPress() {}},
          {label: 'Материал на объекте ›', value: formatRub(987654321), tone: 'plus'},
        ]}
      />
      <StatGrid
        labelBelow
        cells={[
          {label: 'работ сделано за последние тридцать дней', value: '1 234'},
          {label: 'объектов', value: '12'},
        ]}
      />
      <Card style={{backgroundColor: palette.warnBg, borderColor: palette.accent}}>
        <Body bold>Проверьте количество списания</Body>
        <Muted>На складе 12 м, списывается 105 м: {LONG_MATERIAL}</Muted>
      </Card>
      <Body danger>Не хватает материала</Body>
      <IconText icon="triangle-alert" tone="warn" bold>
        Есть сомнения в распознавании: проверьте материал и количество в единицах склада
      </IconText>
      <IconText icon="check" tone="ok">
        Отчёт принят
      </IconText>
      <IconText icon="clock" tone="muted">
        Ждёт отправки
      </IconText>
      <IconText icon="info">{LONG_OBJECT}</IconText>
      <StatusBadge status="active" label="В работе" />
      <StatusBadge status="done" label="Завершён" />
      <StatusBadge status="archived" label="В архиве" />
    </Screen>
  );
}

/**
 * The fields keep their text as typed, not numbers. The first button shows quantity and price as
 * they stand in state, which makes it easy to see what a field has passed on.
 */
function Controls() {
  const [qty, setQty] = useState('');
  const [name, setName] = useState(LONG_MATERIAL);
  const [note, setNote] = useState('');
  // Starts as a sum, so that `calc` has something to work out before anyone types.
  const [price, setPrice] = useState('12+8');
  // One flag drives two toggles in opposite ways: the second shows `!on` and stores `!value`. At
  // first the upper one is on and the lower off, and switching either flips both.
  const [on, setOn] = useState(true);
  // Has to equal the `value` of an option, not its label: '1' is `Ленина, 5`. Options with and
  // without a dot are mixed, so their labels can be compared for alignment.
  const [place, setPlace] = useState('1');
  const palette = usePalette();
  // The delete dialog repeats a sentence of 21 characters 60 times, 1260 in all, which is more
  // than a phone's dialog can show without scrolling. Its destructive button opens another alert
  // from within its own handler, so one dialog has to follow straight on another.
  return (
    <Screen onRefresh={() => {}}>
      <TextPrefs />
      <Field label="Материал" value={name} onChangeText={setName} />
      <Field
        label="Количество, м (можно «12+8+15»)"
        value={qty}
        onChangeText={setQty}
        placeholder="0"
        parse={parseQty}
        calc
      />
      <Field label="Цена за единицу, ₽" value={price} onChangeText={setPrice} calc />
      <Field
        label="Заметка"
        value={note}
        onChangeText={setNote}
        placeholder="Что важно"
        multiline
      />
      <Toggle
        label="Материал заказчика"
        hint="Не входит в затраты, но списывается со склада по нормам"
        value={on}
        onChange={setOn}
      />
      <Toggle label="Без чека" value={!on} onChange={value => setOn(!value)} />
      <Toggle label="Недоступно" value disabled onChange={() => {}} />
      <Choice
        label="Объект"
        value={place}
        onChange={setPlace}
        options={[
          {value: '0', label: 'Склад'},
          {value: '1', label: 'Ленина, 5', dot: palette.cats[2]},
          {value: '2', label: LONG_OBJECT, dot: palette.cats[0]},
          {value: '3', label: 'Дача'},
        ]}
      />
      <Button
        title="Провести выработку"
        onPress={() => appAlert('Проведено', `${qty} × ${price}`)}
      />
      <Button
        title="Удалить"
        kind="danger"
        icon="trash-2"
        onPress={() =>
          appAlert(`Удалить «${LONG_MATERIAL}»?`, 'Отменить это нельзя. '.repeat(60), [
            {text: 'Отмена', style: 'cancel'},
            {text: 'Удалить', style: 'destructive', onPress: () => appAlert('Удалено')},
          ])
        }
      />
      <Button title="Из галереи" kind="secondary" icon="image" onPress={() => {}} />
      <Button title="Завершить и переместить остатки на склад" disabled onPress={() => {}} />
    </Screen>
  );
}

/**
 * Works only below the providers of `KitPage`, whose setters it calls. It has no state of its own,
 * so the sliders can't drift from the settings in force.
 */
function TextPrefs() {
  // Sliders count steps while the settings hold values, so each is translated both ways. Step 2 of
  // the weights stores 'bold', the page renders again, and `indexOf` gives 2 back. A value missing
  // from its array would give -1, which is no step at all.
  return (
    <Card>
      <UiPrefsContext.Consumer>
        {prefs => (
          <>
            <StepSlider
              name="Размер текста"
              steps={TEXT_SIZES.length}
              index={TEXT_SIZES.findIndex(size => size === prefs.scale)}
              onChange={index => prefs.set({scale: TEXT_SIZES[index]})}
              label={String(prefs.scale)}
            />
            <StepSlider
              name="Толщина"
              steps={WEIGHTS.length}
              index={WEIGHTS.indexOf(prefs.weight)}
              onChange={index => prefs.set({weight: WEIGHTS[index]})}
              label={prefs.weight}
            />
          </>
        )}
      </UiPrefsContext.Consumer>
      <ThemeModeContext.Consumer>
        {({mode, setMode}) => <Choice options={THEME_MODES} value={mode} onChange={setMode} />}
      </ThemeModeContext.Consumer>
    </Card>
  );
}

/**
 * `Fab` is a sibling of `Screen`, not part of its content, hence the fragment around the two.
 */
function Lists() {
  // Moves the chosen tab only; the content below is the same for each. The counts include a zero
  // and a tab with none, which are separate cases for `FolderTabs`.
  const [tab, setTab] = useState('work');
  // The debt item can be pressed as a whole and also holds a button of its own. Their alerts
  // differ, 'Долг' and 'Оплата', so it is plain which of the two took a press.
  return (
    <>
      <Screen bottom="fab2">
        <FolderTabs
          value={tab}
          onChange={setTab}
          options={[
            {value: 'work', label: 'Работы', count: 12},
            {value: 'stock', label: 'Материал', count: 3},
            {value: 'tools', label: 'Инструмент', count: 0},
            {value: 'crew', label: 'Бригада'},
          ]}
        />
        <ActionTiles
          tiles={[
            {icon: 'hammer', label: 'Выработка', onPress() {}},
            {icon: 'receipt', label: 'Приход материала', onPress() {}},
            {icon: 'package-check', label: 'Списание', onPress() {}},
            {icon: 'wallet', label: 'Переместить', onPress() {}},
            {icon: 'file-text', label: 'Сфотографировать', onPress() {}},
          ]}
        />
        <Card>
          <ListItem
            title={LONG_MATERIAL}
            subtitle="Склад, 12 марта"
            right={formatRub(1234567850)}
            onPress={() => appAlert('Материал')}
          />
          <ListItem title="Оплата от заказчика" right={formatRub(500000)} rightTone="plus" />
          <ListItem
            title="Долг за материал"
            right={formatRub(-500000)}
            danger
            extra={<Button title="Оплатить" kind="secondary" onPress={() => appAlert('Оплата')} />}
            onPress={() => appAlert('Долг')}
          />
        </Card>
        <MenuGroup
          rows={[
            {icon: 'ruler', title: 'Прайс объекта', hint: LONG_OBJECT, onPress() {}},
            {icon: 'settings', title: 'Настройки', onPress() {}},
          ]}
        />
        <Gap size={32} />
      </Screen>
      <Fab
        main={{icon: 'camera', label: 'Чек на склад', onPress: () => appAlert('Чек')}}
        extra={{icon: 'mic', label: 'Надиктовать приход', onPress: () => appAlert('Голос')}}
        title="Чек"
      />
    </>
  );
}
