/*
 * Draws a small label whose fill and ink are picked from the current palette by the review status
 * of a row, or by an extra warning tone.
 */
import type {ReviewStatus} from '#/domain';
import {Pill} from '#/ui/kit/Pill';
import type {ThemePalette} from '#/ui/theme';
import {usePalette} from '#/ui/theme';

type ChipTone = ReviewStatus | 'warn';

/**
 * There is no default branch: a status added to `ReviewStatus` needs its own case.
 */
function colors(tone: ChipTone, palette: ThemePalette): {fill: string; ink: string} {
  switch (tone) {
    case 'new':
      return {fill: palette.plusTint, ink: palette.plus};
    case 'change':
      return {fill: palette.bronzeTint, ink: palette.ink};
    case 'similar':
      return {fill: palette.workTint, ink: palette.info};
    case 'same':
      return {fill: palette.surface2, ink: palette.inkMuted};
    case 'warn':
      return {fill: palette.minusTint, ink: palette.minus};
  }
}

export function Chip({label, tone}: {label: string; tone: ChipTone}) {
  return <Pill label={label} {...colors(tone, usePalette())} />;
}
