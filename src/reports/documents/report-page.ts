/*
 * Turns a report model into one HTML document with its style inside. renderReportHtml lays out the
 * page and leaves each block to a helper; the main table comes from reportTable as a flat list of
 * lines, which tableRow draws one by one. Texts from the model go through escapeHtml where they
 * enter the markup, while fixed labels and formatted numbers are written directly. Nothing is
 * fetched or stored here, so the result depends only on the arguments.
 */
import type {CustomerMaterial, ReportModel, ReportParty, ReportRow} from '#/domain';
import {formatPeriod, formatQty, formatRub, normalizeName} from '#/domain';
import {escapeHtml} from './escape-html';
import {REPORT_PAGE_STYLE} from './report-page-style';
import type {TableLine} from './report-table';
import {reportTable} from './report-table';

/** Markup that a page around the report adds at the end of its head and of its body. */
interface Additions {
  /**
   * Goes in unescaped, so it must be finished markup. It follows the page's own style, so a CSS
   * rule of equal weight given here wins.
   */
  head: string;
  /**
   * Goes in unescaped too, after the signatures and just before the body closes.
   */
  foot: string;
}

/** The report as the customer reads it: one page that holds everything it needs, ready to print. */
export function renderReportHtml(model: ReportModel, added?: Additions): string {
  const {intro, rows, customer_materials, photos} = model;
  // One material row is enough to change the heading; the customer's own materials are a separate
  // list and do not count.
  const withMaterials = rows.some(row => row.section === 'material');
  return `<!DOCTYPE html>
<html lang="ru">
<head>
<meta charset="utf-8">
<title>Отчёт о выполненных работах</title>
<style>${REPORT_PAGE_STYLE}</style>${added?.head ?? ''}
</head>
<body>
${head(model)}
${details(model)}
${intro ? `<p class="intro">${escapeHtml(intro)}</p>` : ''}
<h2>${withMaterials ? 'Работы и материалы' : 'Выполненные работы'}</h2>
${works(model)}
${customer_materials.length > 0 ? customerMaterials(customer_materials) : ''}
${photos.length > 0 ? photoBlock(photos) : ''}
<div class="signatures"><div>Исполнитель</div><div>Принял</div></div>${added?.foot ?? ''}
</body>
</html>`;
}

function head({period}: ReportModel): string {
  return `<div class="head">
<div><div class="kicker">Отчёт</div><h1>о выполненных работах</h1></div>
<div class="period"><div class="label">Период</div><strong>${escapeHtml(formatPeriod(period))}</strong></div>
</div>`;
}

/** Flats are called by their address. */
function siteOf({name, address}: ReportModel['object']): string {
  // Both sides are normalized before comparing, so «Лесная 5, кв. 12» with the address «лесная 5,
  // кв.12» prints the name alone, while «Квартира» gets the address added. A null or empty address
  // also leaves just the name.
  const isNamedSo = !address || normalizeName(name).includes(normalizeName(address));
  return isNamedSo ? name : `${name}, ${address}`;
}

function details({object, performer, customer, foreman}: ReportModel): string {
  // The value is inserted as markup, so callers escape it first; that is what lets a phone carry
  // its own span.
  const line = (label: string, value: string) =>
    `<tr><th class="label">${label}</th><td>${value}</td></tr>`;
  const party = (label: string, {name, phone}: ReportParty) => {
    // An empty name or a null phone stays falsy through `&&` and is filtered out, so no stray
    // comma is left. With nothing left the whole row is dropped.
    const parts = [
      name && escapeHtml(name),
      phone && `<span class="phone">${escapeHtml(phone)}</span>`,
    ].filter(Boolean);
    return parts.length > 0 ? line(label, parts.join(', ')) : '';
  };
  return `<div class="details"><table>
${line('Объект', escapeHtml(siteOf(object)))}
${party('Исполнитель', performer)}
${party('Заказчик', customer)}
${party('Прораб', foreman)}
</table></div>`;
}

/**
 * The header sets six columns, and the colspans in tableRow must add up to the same six.
 */
function works(model: ReportModel): string {
  return `<table class="rows">
<thead><tr><th class="no">№</th><th>Наименование</th><th class="unit">Ед.</th><th class="number qty">Объём</th><th class="number price">Цена</th><th class="number amount">Сумма</th></tr></thead>
<tbody>
${reportTable(model).map(tableRow).join('\n')}
</tbody>
</table>`;
}

function tableRow(line: TableLine): string {
  if (line.kind === 'item') return itemRow(line.number, line.row);
  const {kind} = line;
  const title = escapeHtml(line.title);
  // The test is for the key and not for its value, so a sum of zero still gets its cell, as in
  // «Итого | 0 ₽».
  if ('sum' in line) {
    return `<tr class="sum ${kind}"><td colspan="5">${title}</td><td class="number">${formatRub(line.sum)}</td></tr>`;
  }
  return kind === 'none'
    ? `<tr><td class="none" colspan="6">${title}</td></tr>`
    : `<tr class="${kind}"><td colspan="6">${title}</td></tr>`;
}

/**
 * The amount is taken from the row and not multiplied again here.
 */
function itemRow(number: number, {name, unit, qty, price, amount}: ReportRow): string {
  return `<tr><td class="no">${number}</td><td class="name">${escapeHtml(name)}</td><td class="unit">${escapeHtml(unit)}</td><td class="number">${formatQty(qty)}</td><td class="number">${formatRub(price)}</td><td class="number">${formatRub(amount)}</td></tr>`;
}

function customerMaterials(materials: readonly CustomerMaterial[]): string {
  // Numbering starts at 1 again, apart from the main table, and there are no price columns because
  // this material is not part of the bill.
  const rows = materials.map(
    ({name, unit, qty}, index) =>
      `<tr><td class="no">${index + 1}</td><td class="name">${escapeHtml(name)} <span class="tag">материал заказчика</span></td><td class="unit">${escapeHtml(unit)}</td><td class="number">${formatQty(qty)}</td></tr>`,
  );
  return `<h2>Материал заказчика</h2>
<p class="note">Использован материал, предоставленный заказчиком (в стоимость работ не входит).</p>
<table class="rows">
<thead><tr><th class="no">№</th><th>Наименование</th><th class="unit">Ед.</th><th class="number">Использовано</th></tr></thead>
<tbody>
${rows.join('\n')}
</tbody>
</table>`;
}

function photoBlock(photos: readonly string[]): string {
  // A source may be a link or a whole data URI; it stands inside an attribute, so quotes in it
  // have to be escaped.
  return `<h2>Фото</h2>
<div class="photos">${photos.map(source => `<img src="${escapeHtml(source)}" alt="">`).join('')}</div>`;
}
