/**
 * Holds the look of the printed report: the paper for the print call, the palette, and the style
 * sheet that is built from it. Margins are given twice, in points for the printer and in
 * millimetres in the page rule, and have to change together. A millimetre is 72 / 25.4 points, so
 * 14 mm is about 39.7. Side margins of 13 mm leave 184 mm, enough for three photos in a row at 58
 * mm and a gap of 2 mm each.
 */
const MM = 72 / 25.4;

/** A4 upright. */
export const REPORT_SHEET = {
  width: 595,
  height: 842,
  margins: {top: 14 * MM, right: 13 * MM, bottom: 14 * MM, left: 13 * MM},
};

/**
 * Body text, the ground of the table's head and the rule above a signature.
 */
const INK = '#1d1a16';
/**
 * Secondary text: labels, row numbers, notes and the sums of zones.
 */
const MUTED = '#6c665e';
/**
 * Marks the rule under the heading, the left edge of a section title and the whole row of the
 * total, where the text turns white.
 */
const ACCENT = '#8a5a2b';
/**
 * Text of zone titles, darker than the accent itself.
 */
const ACCENT_INK = '#5d3b18';
/**
 * Ground of the details block, section titles and tags.
 */
const TINT = '#f5eee3';
/**
 * Ground of zone titles, paler than that of sections so that the two levels can be told apart.
 */
const LIGHT_TINT = '#faf6ef';
/**
 * Ground of even rows. Its selector weighs as much as those of section, zone, sum and total rows,
 * which win because they come later in the style sheet; moved above it, they would lose their
 * ground on even rows.
 */
const STRIPE = '#f7f7f5';
/**
 * Borders of the table's cells; the total row replaces it with the accent.
 */
const LINE = '#e1dcd3';

/** For what stands on one page with the report. */
export const REPORT_COLORS = {ACCENT, LINE, MUTED, TINT};

/**
 * Rows, photos and the signatures are never cut by the end of a page, titles stay with what follows
 * them and sums with what precedes them.
 */
export const REPORT_PAGE_STYLE = `
@page { size: A4; margin: 14mm 13mm; }
* { box-sizing: border-box; }
html { -webkit-print-color-adjust: exact; print-color-adjust: exact; }
body {
  margin: 0;
  color: ${INK};
  font: 12pt/1.35 Roboto, system-ui, Arial, sans-serif;
}
table { width: 100%; border-spacing: 0; }
th, td { text-align: left; }
tr, img { break-inside: avoid; }
h2 { margin: 7mm 0 2.5mm; font-size: 14pt; font-weight: 700; break-after: avoid; }

.head {
  display: flex;
  justify-content: space-between;
  align-items: flex-end;
  gap: 6mm;
  padding-bottom: 3mm;
  border-bottom: 1.2mm solid ${ACCENT};
}
.kicker, .label { font-size: 9.5pt; text-transform: uppercase; }
.kicker { color: ${ACCENT}; font-weight: 700; letter-spacing: 0.12em; }
.label { color: ${MUTED}; letter-spacing: 0.04em; }
h1 { margin: 0; font-size: 22pt; font-weight: 800; line-height: 1.15; }
.period { text-align: right; }
.period strong { font-size: 14pt; font-weight: 700; white-space: nowrap; }

.details { margin-top: 5mm; padding: 2mm 4mm; border-radius: 3mm; background: ${TINT}; }
.details th, .details td { padding: 1.2mm 0; vertical-align: baseline; }
.details th { width: 36mm; font-weight: 600; }
.details td { font-size: 12.5pt; font-weight: 600; overflow-wrap: anywhere; }

.phone { white-space: nowrap; }

.intro { margin: 5mm 0 0; white-space: pre-line; overflow-wrap: anywhere; }

/* The frame is that of the cells: the table's own would go on where a row has moved to the next page. */
.rows td { padding: 1.6mm 2mm; border: 0 solid ${LINE}; border-bottom-width: 0.3mm; }
.rows td:first-child { border-left-width: 0.3mm; }
.rows td:last-child { border-right-width: 0.3mm; }
.rows thead th {
  padding: 1.8mm 2mm;
  background: ${INK};
  color: #fff;
  font-size: 10pt;
  font-weight: 700;
  text-transform: uppercase;
}
.rows tr:nth-child(even) td { background: ${STRIPE}; }
.rows .no { width: 9mm; padding-left: 0; padding-right: 0; text-align: center; }
.rows td.no { color: ${MUTED}; }
.rows .name { overflow-wrap: anywhere; }
.rows .unit { width: 15mm; padding-left: 1mm; padding-right: 1mm; text-align: center; }
.rows .number { text-align: right; white-space: nowrap; }
.rows .qty { width: 18mm; }
.rows .price { width: 22mm; }
.rows .amount { width: 26mm; }

.rows .section, .rows .zone { break-after: avoid; }
.rows tr.section td {
  border-left: 1.4mm solid ${ACCENT};
  background: ${TINT};
  font-size: 12.5pt;
  font-weight: 800;
}
.rows tr.zone td { background: ${LIGHT_TINT}; color: ${ACCENT_INK}; font-weight: 700; }
.rows .sum { break-before: avoid; }
.rows tr.sum td { background: #fff; font-weight: 700; text-align: right; }
.rows tr.zone-sum td { color: ${MUTED}; font-size: 11pt; font-weight: 600; }
.rows tr.total td {
  border-color: ${ACCENT};
  background: ${ACCENT};
  color: #fff;
  font-size: 15pt;
  font-weight: 800;
}
.rows .none { text-align: center; }

.note { margin: 0 0 2.5mm; color: ${MUTED}; font-size: 10.5pt; break-after: avoid; }
.tag {
  padding: 0.3mm 1.5mm;
  border-radius: 1.5mm;
  background: ${TINT};
  color: ${ACCENT};
  font-size: 9pt;
  white-space: nowrap;
}

.photos { font-size: 0; orphans: 1; widows: 1; }
.photos img {
  width: 58mm;
  height: 44mm;
  margin: 0 2mm 2mm 0;
  border-radius: 2mm;
  object-fit: cover;
}

.signatures {
  display: flex;
  justify-content: space-between;
  margin-top: 16mm;
  break-inside: avoid;
  break-before: avoid;
}
.signatures div {
  width: 45%;
  padding-top: 1.5mm;
  border-top: 0.4mm solid ${INK};
  color: ${MUTED};
  font-size: 10.5pt;
  font-weight: 600;
}
`;
