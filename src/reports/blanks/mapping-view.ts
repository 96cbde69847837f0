/*
 * Turns a proposed mapping of a blank into labelled rows for the user to check, with a flag for
 * proposals that need more care.
 */
import type {ReportMapping} from '#/content/report-templates';
import {LOW_CONFIDENCE} from '#/domain';
import type {TemplateMapResult} from '#/server/formats/reports';

/**
 * The Record type asks for a label for every header field, so a field added to the mapping doesn't
 * compile until it is named here.
 */
export const HEADER_FIELD_LABEL: Record<ReportMapping['header'][number]['field'], string> = {
  object_name: 'Объект',
  object_address: 'Адрес',
  period: 'Период',
  period_from: 'Период с',
  period_to: 'Период по',
  performer_name: 'Исполнитель',
  performer_phone: 'Телефон исполнителя',
  customer_name: 'Заказчик',
  foreman_name: 'Прораб / принял',
  intro: 'Текст для заказчика',
  total: 'Итого (в шапке)',
  report_date: 'Дата отчёта',
};

interface MappingView {
  /** Whether it needs a closer look. */
  doubtful: boolean;
  /**
   * In display order; the header part has one row for each mapped cell, so its length varies.
   */
  rows: {label: string; value: string}[];
}

/** What goes where in a blank, as the user checks it. */
export function mappingView({mapping, confidence}: TemplateMapResult): MappingView {
  const {sheet, header, table, total, notes} = mapping;
  // A blank may have no amount column and no total cell; their rows are then left out. The flag
  // compares the unrounded confidence, while the row shows whole percents, 0.846 as 85 %. A single
  // note raises the flag at any confidence.
  const {name, qty, amount} = table.columns;
  return {
    doubtful: confidence < LOW_CONFIDENCE || notes.length > 0,
    rows: [
      {label: 'Лист', value: sheet},
      ...header.map(({field, cell}) => ({label: HEADER_FIELD_LABEL[field], value: cell})),
      {label: 'Работы с строки', value: String(table.first_row)},
      {label: 'Наименование / объём', value: `${name} / ${qty}`},
      ...(amount ? [{label: 'Сумма', value: amount}] : []),
      ...(total ? [{label: 'Итого', value: total.cell}] : []),
      {label: 'Уверенность', value: `${Math.round(confidence * 100)} %`},
    ],
  };
}
