import {eq} from 'drizzle-orm';
import {expect, test} from 'vitest';
import {auditFindings} from '#/assistant/audit/audit-data';
import {brigadeLinks} from '#/db/schema/team';
import {localDay} from '#/domain';
import {collectInsights} from '#/notify/insights';
import {reportChecks} from '#/reports/screen/data-checks';
import {noteOtherDevice} from '#/sync/capture/state';
import {openBooks} from '../../../tests/books/books';
import {openReportBooks} from '../../../tests/books/report-books';
import {handingOver} from '../../../tests/team/handing-over';
import {elsewhere} from './elsewhere';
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

test.each([
  ['compensate', {}, 'попросите заказчика переместить его сюда и передать вам'],
  ['compensate', {revoked_at: '2026-03-09'}, 'попросите заказчика переместить его сюда'],
  ['member', {}, 'уберите его отсюда и спишите там'],
  ['member', {revoked_at: '2026-03-09'}, null],
  ['compensate', {space: 'other'}, null],
])(
  'what a crew has left on another object is not to be bought again: %s, %o',
  (terms, link, way) => {
    const {db, material, crewObject, buy} = openBooks();
    const [here, there] = [crewObject(), crewObject({material_terms: terms})];
    const [grout, namesake] = [material({name: 'Затирка'}), material({name: 'затирка'})];
    buy(grout, 2, 200_00, there);
    db.update(brigadeLinks)
      .set({material_terms: terms, ...link})
      .where(eq(brigadeLinks.object_id, there))
      .run();
    for (const id of [grout, namesake]) {
      const found = elsewhere(db, here, {id, name: 'затирка', unit: 'м'});
      if (way) expect(found).toContain(`На объекте «Объект бригады» лежит 2\u00a0м: ${way}`);
      else expect(found).toBeNull();
    }
  },
);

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
