import {spacing, TAP_MIN, type} from '#/ui/theme';

/** Where the bar that calls off a deletion lies: over the tab bar, with room for two lines. */
export function undoPlace(inset: number): {bottom: number; height: number} {
  return {
    bottom: Math.max(inset, 10) + 72,
    height: Math.max(TAP_MIN, 2 * type.small.lineHeight + spacing.sm),
  };
}
