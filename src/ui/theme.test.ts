/*
 * Checks how text styles scale, how a stored text size is read and that haptics can be turned off.
 * The platform modules are replaced, so the theme runs without a device.
 */
import {afterEach, describe, expect, it, vi} from 'vitest';
import {lightImpact, selectionTick} from '#/platform/haptics';
import {
  applyTextPrefs,
  buildType,
  fonts,
  fs,
  parseTextSize,
  setHapticsEnabled,
  tapLight,
  tapSelect,
  type,
} from './theme';

vi.mock('#/platform/appearance', () => ({useSystemScheme: () => null}));
vi.mock('#/platform/fonts', () => ({faceStyle: (face: string) => ({fontFamily: face})}));
vi.mock('#/platform/haptics', () => ({lightImpact: vi.fn(), selectionTick: vi.fn()}));

// The theme keeps its text styles and the haptics switch in module state, which would leak from
// one test into the next.
afterEach(() => {
  applyTextPrefs(15, 'regular');
  setHapticsEnabled(true);
});

const style = (fontFamily: string, fontSize: number, lineHeight: number) => ({
  fontFamily,
  fontSize,
  lineHeight,
});

describe('text styles', () => {
  it('grow and thicken with the user’s choice, no further than bold', () => {
    // The factor is 20 / 15, so the heading's 17 becomes 22.67, rounded to 22.5, and its line of
    // 22 becomes 29. Bold lifts a face by two steps: the body goes from regular to semi-bold,
    // while the heading is already at the top.
    const large = buildType(20, 'bold');
    expect(large.body).toEqual(style(fonts.sansSemi, 20, 28));
    expect(large.heading).toEqual(style(fonts.sansBold, 22.5, 29));
    expect(large.moneyXl).toEqual(style(fonts.display, 42.5, 48));
    expect(large.label).toMatchObject({letterSpacing: 0.7, textTransform: 'uppercase'});

    const small = buildType(13, 'regular');
    expect(small.small).toEqual(style(fonts.sans, 11.5, 16));
    expect(small.label).toMatchObject(style(fonts.sansSemi, 10, 14));
  });

  it('reach whoever holds the shared record', () => {
    const held = type;
    // Building a scale leaves the shared record alone; applying one changes it.
    buildType(20, 'bold');
    expect(held.body.fontSize).toBe(15);
    applyTextPrefs(20, 'bold');
    expect(held.body).toEqual(style(fonts.sansSemi, 20, 28));
    expect(fs(14)).toBe(18.5);
    applyTextPrefs(13, 'regular');
    expect(fs(14)).toBe(12);
  });
});

// 'constructor' finds a function that plain objects inherit, not a size, and must still end at the
// default.
it.each([
  [null, 15],
  ['', 15],
  ['21', 15],
  ['16.5', 15],
  ['xs', 14],
  ['xl', 18],
  ['17', 17],
  ['constructor', 15],
])('reads the stored text size %s', (stored, size) => {
  expect(parseTextSize(stored)).toBe(size);
});

it('keeps still once haptics are off', () => {
  tapLight();
  tapSelect();
  setHapticsEnabled(false);
  tapLight();
  tapSelect();
  // The calls are counted over the whole file, so no other test here may tap.
  expect(lightImpact).toHaveBeenCalledOnce();
  expect(selectionTick).toHaveBeenCalledOnce();
});
