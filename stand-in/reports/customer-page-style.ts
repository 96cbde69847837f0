/*
 * Holds the styles of the report page that a customer opens. On screen the signatures are hidden,
 * and in print the form is. Up to 640 pixels wide, a table row becomes a wrapping flex box: the
 * number takes 28 pixels and the gap 5, so the name fills the rest of the line, and the second
 * line is indented by the same 33. These rules count on the order and class names of the table's
 * cells, so a change to the columns needs one here.
 */
import {REPORT_COLORS} from '#/reports/documents/report-page-style';

/**
 * Set into the text once, when the module loads, so the page shares its colours with the printed
 * report. The !important marks below let the narrow layout win over widths, paddings and borders
 * set elsewhere, even inline.
 */
const {ACCENT, LINE, MUTED, TINT} = REPORT_COLORS;

/** Laid over the style of the printed report. On a phone a row of the table takes two lines. */
export const CUSTOMER_PAGE_STYLE = `
@media print { form { display: none; } }
@media screen {
  body { max-width: 860px; margin: 0 auto; padding: 24px 16px 48px; }
  .signatures { display: none; }
  .photos { display: grid; grid-template-columns: repeat(auto-fill, minmax(260px, 1fr)); gap: 8px; }
  .photos img { width: 100%; height: auto; aspect-ratio: 4 / 3; margin: 0; object-fit: contain; background: ${TINT}; }
}
body.dead { padding-top: 20vh; font-family: system-ui, sans-serif; text-align: center; }

form { max-width: 520px; scroll-margin-top: 30vh; }
label { display: block; margin: 12px 0; color: ${MUTED}; }
input, textarea, button { width: 100%; padding: 12px; border-radius: 8px; font: inherit; }
input, textarea { display: block; margin-top: 4px; border: 1px solid ${MUTED}; }
textarea { resize: vertical; }
button { border: 2px solid ${ACCENT}; background: ${ACCENT}; color: #fff; font-weight: 700; cursor: pointer; }
button.plain { background: none; color: ${ACCENT}; }
[role=alert] { color: #b3261e; font-weight: 700; }
.accepted, article { margin: 8px 0; padding: 12px; border-radius: 8px; overflow-wrap: anywhere; }
.accepted { background: #e5f3e7; color: #1c5e2a; font-weight: 700; scroll-margin-top: 30vh; }
article { background: ${TINT}; }
article p { margin: 4px 0 0; white-space: pre-line; }
time { color: ${MUTED}; font-size: 10.5pt; white-space: nowrap; }

@media screen and (max-width: 640px) {
  h1 { font-size: 18pt; }
  .head { display: block; }
  .period { margin-top: 8px; text-align: left; }
  .details th, .details td { display: block; padding: 0; }
  .details th { padding-top: 6px; }
  .details td { padding-bottom: 2px; }

  .rows, .rows tbody { display: block; }
  .rows { border: 1px solid ${LINE}; }
  .rows thead { display: none; }
  .rows tr { display: flex; flex-wrap: wrap; gap: 2px 5px; padding: 8px; border-bottom: 1px solid ${LINE}; }
  .rows tbody tr td { width: auto !important; padding: 0 !important; border: 0 !important; background: none !important; }
  .rows td.no { flex: 0 0 28px; text-align: left; }
  .rows .name { flex: 0 0 calc(100% - 33px); }
  .rows .unit + td { margin-left: 33px; order: 1; }
  .rows td.unit { order: 2; }
  .rows td:nth-child(5) { order: 3; }
  .rows td:nth-child(5)::before { content: '× '; }
  .rows td:nth-child(6) { order: 4; margin-left: auto; font-weight: 700; }
  .rows tr.section, .rows tr.zone { background: ${TINT}; overflow-wrap: anywhere; }
  .rows tr.sum { flex-wrap: nowrap; justify-content: space-between; }
  .rows tr.sum td { text-align: left; }
  .rows tr.total { background: ${ACCENT}; }
}
`;
