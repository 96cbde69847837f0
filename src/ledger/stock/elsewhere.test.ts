import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {localDay} from '#/domain';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {noteOtherDevice} from '#/sync/capture/state';
import {openReportBooks} from '../../../tests/books/report-books';
import {handingOver} from '../../../tests/team/handing-over';
import {createMaterial, listMaterials} from './materials';
import {issuesOnObject} from './object-issues';
import {createManualWriteoff} from './writeoff-booking';

test('a crew member is led to what the owner has handed over, and to no purchase', async () => {
  const {db, deps, site, membersCable, sent, receive} = await handingOver();
  const own = createMaterial(db, {name: 'кабель', unit: 'м', is_consumable: false}, deps);
  /** Both in the form's warning and in the refusal to book. */
  function expectAdvice(material_id: string, qty: number, advice: string): void {
    const cards = new Map(listMaterials(db).map(material => [material.id, material]));
    const [issue] = issuesOnObject(db, site, cards, [{material_id, qty}]);
    expect(issue?.text.replaceAll('\u00a0', ' ')).toContain(advice);
    const used = {material_id, qty, object_id: site};
    expect(() => createManualWriteoff(db, used, deps)).toThrow(advice.replace(' м', '\u00a0м'));
  }
  const give = await sent(40);
  const onItsWay = 'Заказчик передал 40 м: отметьте «Получил», закупку не вносите';
  expectAdvice(own, 10, onItsWay);
  expectAdvice(membersCable, 10, onItsWay);
  await receive(give);
  expectAdvice(own, 10, 'На объекте лежит 40 м от заказчика: спишите его, закупку не вносите');
  expectAdvice(membersCable, 50, 'Его выдаёт заказчик: попросите передать ещё');
});

const TO_ENTER =
  /не было прихода|оприходуйте|не внесён чек|внесите (приход|закупку)|Заведите приход/;
const PERHAPS_THERE = /на другом вашем устройстве|на другом устройстве/;

test('books with another device never claim that a purchase is missing', () => {
  const {db, deps, site, material} = openReportBooks();
  const today = localDay(deps.now());
  const glue = material({name: 'Клей'});
  const cards = new Map(listMaterials(db).map(card => [card.id, card]));
  const used = {material_id: glue, object_id: site, qty: 3};
  const readIssues = () => issuesOnObject(db, site, cards, [used]).map(issue => issue.text);
  const read = () => [
    readIssues(),
    collectInsights(db, new Date(deps.now())).map(({title, hint}) => `${title}. ${hint}`),
    auditFindings(db).flatMap(({kind, detail}) => (kind === 'negative_stock' ? detail : [])),
    reportChecks(db, site, {from: today, to: today}, today),
  ];
  createManualWriteoff(db, used, deps);
  for (const texts of read()) expect(texts).toEqual([expect.stringMatching(TO_ENTER)]);
  noteOtherDevice(db, deps.now(), deps.now());
  for (const texts of read()) {
    expect(texts).toEqual([expect.stringMatching(PERHAPS_THERE)]);
    expect(texts).not.toEqual([expect.stringMatching(TO_ENTER)]);
  }
});
