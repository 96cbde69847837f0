/*
 * Builds a made-up report for the month of a given date, to fill a blank before any real data goes
 * into it.
 */
import type {ReportModel} from '#/domain';
import {buildReportModel, monthPeriod} from '#/domain';

/** What a blank is tried out with; nobody can take it for a real bill. */
export function demoReportModel(date: Date): ReportModel {
  // Prices are in kopecks, and the intro repeats the total by hand: 120 × 90 + 10 × 150 + 4 × 500
  // = 14 300 ₽. Change a line and the intro has to change with it.
  return buildReportModel({
    performer: {name: 'ИП Иванов И. И. (пример)', phone: '+7 900 000-00-00'},
    customer: {name: 'ООО «Заказчик» (пример)', phone: null},
    foreman: {name: 'Петров П. П. (пример)', phone: null},
    object: {name: 'Объект-пример, кв. 1', address: 'г. Город, ул. Примерная, 1'},
    period: monthPeriod(date),
    lines: [
      {name: 'Прокладка кабеля (пример)', unit: 'м', qty: 120, price: 90_00},
      {name: 'Установка подрозетника (пример)', unit: 'шт', qty: 10, price: 150_00},
      {name: 'Электроточка (пример)', unit: 'шт', qty: 4, price: 500_00},
    ],
    photos: [],
    intro: 'Работы: 14 300 ₽\nИтого: 14 300 ₽',
    generatedAt: date.toISOString(),
  });
}
