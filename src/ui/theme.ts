/*
 * Holds the look of the app: colours for dark and light, text styles, spacing and the sizes of
 * touch targets, along with the switch for haptics. Hooks choose the palette from the user's mode
 * and the system's scheme. Text styles are computed from one base size and live in a shared record
 * that `applyTextPrefs` refills, so components must read it while drawing. `usePalette` also
 * subscribes its caller to the text preferences, which makes it draw again after such a change.
 */
import {createContext, useContext} from 'react';
import type {TextStyle} from 'react-native';
import {useSystemScheme} from '#/platform/appearance';
import {faceStyle} from '#/platform/fonts';
import {lightImpact, selectionTick} from '#/platform/haptics';

export {LOW_CONFIDENCE} from '#/domain';

/** Colour roles carry meaning: plus is money in, minus is money out or danger. */
export type Palette = {
  /**
   * Keep `bg` and `surface` as six hex digits: the tab bar appends an alpha to them.
   */
  bg: string;
  surface: string;
  surface2: string;
  ink: string;
  inkMuted: string;
  line: string;
  field: string;
  control: string;
  chipOn: string;
  /**
   * Set by the dark palette alone, so whoever draws it must cope with its absence.
   */
  groupLine?: string;
  bronze: string;
  onBronze: string;
  bronzeTint: string;
  bronzeLink: string;
  plus: string;
  minus: string;
  plusTint: string;
  minusTint: string;
  scrim: string;
  workTint: string;
  materialTint: string;
  info: string;
  /**
   * Both palettes list eight colours, so an index into them stays valid when the theme changes.
   */
  cats: readonly string[];
  statusActive: string;
  statusDone: string;
  statusArchived: string;
};

export const dark: Palette = {
  bg: '#121212',
  surface: '#1E1E1E',
  surface2: '#2E2E2E',
  ink: '#E6E4DF',
  inkMuted: '#A6A39D',
  line: '#3F3F3F',
  field: '#262626',
  control: '#7A7A7A',
  chipOn: '#4A4A4A',
  groupLine: '#4A4A4A',
  bronze: '#D9D6CF',
  onBronze: '#121212',
  bronzeTint: '#4A3F2A',
  bronzeLink: '#CFCCC5',
  plus: '#8DBE7C',
  minus: '#EB7B67',
  plusTint: '#1F2E1C',
  minusTint: '#3A1C18',
  scrim: 'rgba(0,0,0,0.65)',
  workTint: '#1F2A35',
  materialTint: '#3A3220',
  info: '#7FA7E8',
  cats: ['#849EC5', '#50B2A7', '#99AD49', '#C77E5E', '#A57CA8', '#63A478', '#8F9AA6', '#BB936B'],
  statusActive: '#8DBE7C',
  statusDone: '#7FA7D9',
  statusArchived: '#D9B45A',
};

export const light: Palette = {
  bg: '#F7F6F3',
  surface: '#FFFFFF',
  surface2: '#EFEDE8',
  ink: '#262523',
  inkMuted: '#6B6A66',
  line: '#E6E4DF',
  field: '#FFFFFF',
  control: '#E6E4DF',
  chipOn: '#FFFFFF',
  bronze: '#2E2D2A',
  onBronze: '#FFFFFF',
  bronzeTint: '#F3E2BF',
  bronzeLink: '#37352F',
  plus: '#2C7436',
  minus: '#B8321F',
  plusTint: '#E8F3E8',
  minusTint: '#FBE9E5',
  scrim: 'rgba(25,25,25,0.55)',
  workTint: '#E7F0F8',
  materialTint: '#FBF3DB',
  info: '#3768AA',
  cats: ['#5B7DB1', '#3F8F86', '#7A8A3A', '#B0603D', '#8B5E8E', '#4E8560', '#6F7D8C', '#A3774B'],
  statusActive: '#2C7436',
  statusDone: '#2F5F9E',
  statusArchived: '#9A6B00',
};

/** Older names of some roles, still in use on the screens. */
export function legacy(palette: Palette) {
  return {
    text: palette.ink,
    textMuted: palette.inkMuted,
    accent: palette.bronze,
    border: palette.line,
    danger: palette.minus,
    warnBg: palette.bronzeTint,
  };
}

export type ThemePalette = Palette & ReturnType<typeof legacy>;

/**
 * Built once, so a palette is the same object at each drawing. The older names are spread last and
 * would win over a role of the same name.
 */
const themes: Record<'dark' | 'light', ThemePalette> = {
  dark: {...dark, ...legacy(dark)},
  light: {...light, ...legacy(light)},
};

export type ThemeMode = 'system' | 'light' | 'dark';

export const THEME_MODES: readonly {value: ThemeMode; label: string}[] = [
  {value: 'system', label: 'Как в телефоне'},
  {value: 'light', label: 'Светлая'},
  {value: 'dark', label: 'Тёмная'},
];

export type TextWeight = 'regular' | 'medium' | 'bold';

/**
 * `scale` is the text size in points, such as 15, not a factor.
 */
export type TextPrefs = {scale: number; weight: TextWeight; haptics: boolean};

export const TEXT_SIZES = [13, 14, 15, 16, 17, 18, 19, 20] as const;
/**
 * The size for which `baseStyles` is written. Raising this alone to 16 would make 16 the factor 1,
 * and the body would then be drawn at 15.
 */
export const DEFAULT_TEXT_SIZE = 15;

/**
 * Without a provider the mode is the system's and setting it does nothing.
 */
export const ThemeModeContext = createContext<{
  mode: ThemeMode;
  setMode: (mode: ThemeMode) => void;
}>({mode: 'system', setMode: () => {}});

export const UiPrefsContext = createContext<TextPrefs & {set: (prefs: Partial<TextPrefs>) => void}>(
  {scale: DEFAULT_TEXT_SIZE, weight: 'regular', haptics: true, set: () => {}},
);

export function useThemeMode() {
  return useContext(ThemeModeContext);
}

export function useUiPrefs() {
  return useContext(UiPrefsContext);
}

export function useIsLight(): boolean {
  const {mode} = useContext(ThemeModeContext);
  const system = useSystemScheme();
  // When the system decides, any answer but 'light', an unknown scheme included, means dark.
  return mode === 'system' ? system === 'light' : mode === 'light';
}

export function usePalette(): ThemePalette {
  // The text styles change in place: whoever draws with them must draw again when the size changes.
  useContext(UiPrefsContext);
  return themes[useIsLight() ? 'light' : 'dark'];
}

export const fonts = {
  display: 'GolosText_700Bold',
  sans: 'GolosText_400Regular',
  sansMedium: 'GolosText_500Medium',
  sansSemi: 'GolosText_600SemiBold',
  sansBold: 'GolosText_700Bold',
} as const;

/**
 * Ordered from thin to bold, since `buildType` moves along it by index. `display` has no entry of
 * its own but is found as the last one, because it names the same face as `sansBold`. Given
 * another face it would not be found, and a medium weight would turn it into the regular one.
 */
const weightLadder = [fonts.sans, fonts.sansMedium, fonts.sansSemi, fonts.sansBold] as const;
const weightSteps: Record<TextWeight, number> = {regular: 0, medium: 1, bold: 2};

type TextStyleName =
  | 'moneyXl'
  | 'moneyLg'
  | 'screenTitle'
  | 'heading'
  | 'body'
  | 'bodyStrong'
  | 'small'
  | 'label'
  | 'chip';

type TypeStyle = TextStyle & {fontFamily: string; fontSize: number; lineHeight: number};
type TypeScale = Record<TextStyleName, TypeStyle>;

/**
 * Font, size and line height at the default text size.
 */
const baseStyles: Record<TextStyleName, [keyof typeof fonts, size: number, lineHeight: number]> = {
  moneyXl: ['display', 32, 36],
  moneyLg: ['display', 22, 28],
  screenTitle: ['display', 22, 28],
  heading: ['sansBold', 17, 22],
  body: ['sans', 15, 21],
  bodyStrong: ['sansSemi', 15, 21],
  small: ['sans', 13, 18],
  label: ['sansSemi', 11.5, 16],
  chip: ['sansSemi', 11.5, 16],
};

/**
 * Rounds to half a point: 22.67 doubled is 45.33, rounded 45, halved 22.5.
 */
function toHalf(size: number): number {
  return Math.round(size * 2) / 2;
}

/**
 * Returns a new record and touches no shared state. Sizes and line heights grow by the same
 * factor: at 20 the body's 15 and 21 become 20 and 28. Line heights are rounded to whole points.
 */
export function buildType(size: number, weight: TextWeight): TypeScale {
  const factor = size / DEFAULT_TEXT_SIZE;
  const style = (name: TextStyleName): TypeStyle => {
    const [font, fontSize, lineHeight] = baseStyles[name];
    // Semi-bold is at 2, so medium gives 3, the bold face. Bold gives 4, past the end, and the
    // fallback below holds it at the boldest.
    const step = weightLadder.indexOf(fonts[font]) + weightSteps[weight];
    return {
      ...faceStyle(weightLadder[step] ?? fonts.sansBold),
      fontSize: toHalf(fontSize * factor),
      lineHeight: Math.round(lineHeight * factor),
    };
  };
  // The letter spacing of `label` is fixed and doesn't grow with the text.
  return {
    moneyXl: style('moneyXl'),
    moneyLg: style('moneyLg'),
    screenTitle: style('screenTitle'),
    heading: style('heading'),
    body: style('body'),
    bodyStrong: style('bodyStrong'),
    small: style('small'),
    label: {...style('label'), letterSpacing: 0.7, textTransform: 'uppercase'},
    chip: style('chip'),
  };
}

/** Changes in place with the user's text size: read it while drawing, never keep a copy. */
export const type: TypeScale = buildType(DEFAULT_TEXT_SIZE, 'regular');
/**
 * Must match the size that `type` was built with, or one-off sizes from `fs` would differ from the
 * named styles; `applyTextPrefs` sets both.
 */
let fontFactor = 1;

/**
 * Fills the same record, so whoever imported `type` sees the new styles. The style objects inside
 * are replaced, however: a kept `type.body` stays at the old size. Nothing is drawn again by this
 * call itself.
 */
export function applyTextPrefs(size: number, weight: TextWeight): void {
  fontFactor = size / DEFAULT_TEXT_SIZE;
  Object.assign(type, buildType(size, weight));
}

/** The face of a style without its size, to be set with a size of its own. */
export function fontOf({fontFamily, fontWeight}: TextStyle): TextStyle {
  // The weight is left out when unset, so an undefined one can't override another style's.
  return fontWeight ? {fontFamily, fontWeight} : {fontFamily};
}

/** A one-off font size, scaled like the named styles. */
export function fs(size: number): number {
  return toHalf(size * fontFactor);
}

const olderSizeNames: Record<string, number> = {xs: 14, m: 15, l: 16, xl: 18, xxl: 20};

/**
 * Accepts an older name or a number as text: 'xl' gives 18 and '17' gives 17. Whatever isn't among
 * TEXT_SIZES, such as '21', '16.5' or a missing value, gives the default.
 */
export function parseTextSize(stored: string | null | undefined): number {
  const size = olderSizeNames[stored ?? ''] ?? Number(stored);
  return TEXT_SIZES.find(known => known === size) ?? DEFAULT_TEXT_SIZE;
}

/** Equal-width figures, for money and counts. */
export const tabular: TextStyle = {fontVariant: ['tabular-nums']};

export const spacing = {xs: 4, sm: 8, md: 16, lg: 24, xl: 32} as const;
/**
 * `pill` is simply more than half of any usual height, which rounds the ends fully.
 */
export const radius = {sm: 8, md: 12, lg: 16, sheet: 22, pill: 999} as const;

/** The least height of whatever is touched: the user wears gloves. */
export const TAP_MIN = 52;
export const MIC_SIZE = 92;
/** Kept free below a tab screen's content, or the floating tab bar covers its last row. */
export const TAB_BAR_SPACE = 100;
export const HEADER_CIRCLE = 34;
export const HEADER_ICON = 17;
/**
 * What the circle lacks on each side: (52 - 34) / 2 = 9. Rounding up keeps an odd difference from
 * falling short of TAP_MIN.
 */
export const HEADER_HIT_SLOP = Math.ceil((TAP_MIN - HEADER_CIRCLE) / 2);

/**
 * Kept outside React, so the tap functions work in any handler. They don't read `haptics` from the
 * preferences: a change there has to be passed to `setHapticsEnabled`.
 */
let hapticsEnabled = true;

export function setHapticsEnabled(enabled: boolean): void {
  hapticsEnabled = enabled;
}

export function tapLight(): void {
  if (hapticsEnabled) lightImpact();
}

export function tapSelect(): void {
  if (hapticsEnabled) selectionTick();
}
