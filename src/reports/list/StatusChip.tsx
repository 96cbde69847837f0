/*
 * Shows the status of a report as a coloured pill, with its words from `statusOf` and its colours
 * from the theme.
 */
import type {ReportPayment} from '#/ledger/bills/billing';
import {statusOf} from '#/reports/records/status-texts';
import {Pill} from '#/ui/kit/Pill';
import type {ThemePalette} from '#/ui/theme';
import {usePalette} from '#/ui/theme';

type Status = ReportPayment['status'];

/**
 * There is no default on purpose of the types: under strict null checks a status without a case is
 * a compile error.
 */
function colors(status: Status, palette: ThemePalette): {fill: string; ink: string} {
  switch (status) {
    case 'draft':
      return {fill: palette.surface2, ink: palette.inkMuted};
    case 'sent':
      return {fill: palette.warnBg, ink: palette.ink};
    case 'accepted':
      return {fill: palette.plusTint, ink: palette.plus};
    case 'paid':
      return {fill: palette.plus, ink: palette.bg};
  }
}

export function StatusChip({status, returned = false}: {status: Status; returned?: boolean}) {
  const palette = usePalette();
  // A returned report is a draft again, so the flag has to win over the muted colours of `draft`.
  const alarm = returned && {fill: palette.warnBg, ink: palette.ink};
  return <Pill label={statusOf({status, returned})} {...(alarm || colors(status, palette))} />;
}
