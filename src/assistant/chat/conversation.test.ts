import {describe, expect, test} from 'vitest';
import {bookHandoff} from '#/assistant/handoffs/handoffs';
import {writeoffs} from '#/db/schema/ledger';
import {zeroCostWriteoffs} from '#/ledger/money/home-money';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import {listMaterials} from '#/ledger/stock/materials';
import {createManualWriteoff} from '#/ledger/stock/writeoff-booking';
import {giveAiConsent} from '#/server/identity/ai-consent';
import {openWorkBooks} from '../../../tests/books/work-books';
import type {Wish} from '../../../tests/server/assistant';
import {lastTold, scriptTools} from '../../../tests/server/assistant';
import {testPhone} from '../../../tests/server/phone';
import {CLIP} from '../../../tests/server/pictures';
import {testStandIn} from '../../../tests/server/stand-in';
import type {NextStep} from './conversation';
import {Conversation} from './conversation';

const NO_NETWORK =
  'Нет связи с сервером. Ассистенту нужен интернет - данные при этом остаются на телефоне.';
/**
 * A rise of 100 percent doubles a price, which keeps the sums below easy to follow: 100 becomes
 * 200 and 150 becomes 300.
 */
const RAISE: Wish = ['propose_raise_prices', {object_id: null, percent: 100, reason: ''}];
const BUY: Wish = ['propose_buy_add', {lines: [{name: 'Гипс'}]}];
/**
 * Only names the clip: a test that speaks must first put the bytes into files under this uri.
 */
const QUESTION = {uri: 'clip', name: 'command.m4a', type: 'audio/mp4'};
/** The place of the first proposal: after the question and the answer. */
const FIRST = 2;

/**
 * By default consent is given and drawing takes no time, so a test names only what it wants
 * different.
 */
async function setUp({consent = true, drawn = () => Promise.resolve()} = {}) {
  const standIn = testStandIn();
  const {model, faults} = standIn;
  const books = openWorkBooks();
  const {db, deps} = books;
  const {client, files} = await testPhone(standIn, {consent, contents: {db, deps}});
  const chat = new Conversation({
    db,
    deps,
    client: () => client,
    // Copies the bytes under a new uri, "clip+", so a test can delete the first recording and see
    // whether the kept one is used.
    keepClip(clip) {
      const kept = {...clip, uri: `${clip.uri}+`};
      files.set(kept.uri, files.get(clip.uri)!);
      return Promise.resolve(kept);
    },
    deleteFile: uri => files.delete(uri),
    drawn,
  });
  // Takes a fresh snapshot on each call, so it can be read before and after a step.
  const last = () => chat.snapshot().items.at(-1);

  /** The model runs the tools and answers; gives what it was told. */
  async function ask(question: string, ...wishes: Wish[]) {
    // The tool calls have to be queued ahead of the closing answer, since the model gives them
    // first.
    if (wishes.length > 0) scriptTools(model, ...wishes);
    model.script('assistant', 'Ответ');
    await chat.ask(question);
    // Read after the question has run; questions holds the earlier ones of the conversation too,
    // and the last is the one just asked.
    const {questions, results} = lastTold(model);
    return {question: questions.at(-1), questions, results};
  }
  return {...books, model, faults, files, chat, last, ask};
}

/**
 * The expectation throws on a null step or another kind, so the cast below it holds.
 */
function opened<Kind extends NextStep['open']>(step: NextStep | null, open: Kind) {
  expect(step?.open).toBe(open);
  return step as Extract<NextStep, {open: Kind}>;
}

describe('asking', () => {
  test('one question runs at a time, without a screen too, and each label is drawn', async () => {
    const labels: string[] = [];
    // The function names chat before the next line declares it, which works because it runs only
    // once a question is under way.
    const drawn = () => Promise.resolve(void labels.push(chat.snapshot().progress));
    const {chat, ask, faults, material} = await setUp({drawn});
    material();
    // Holding the request keeps the first question unfinished for certain. The second ask then
    // returns without adding a bubble, and the label still belongs to the first.
    const held = faults.hold('/assistant');
    const first = ask(' Что на складе? ', ['get_stock'], ['run_audit']);
    await held.arrived;
    await chat.ask('А ещё?');
    expect(chat.snapshot().progress).toBe('Думаю');
    held.release();

    expect(JSON.stringify((await first).results[0])).toContain('Кабель');
    // A question of spaces is dropped: the snapshot below holds one question, without the spaces
    // around it.
    await chat.ask('  ');
    expect(labels).toEqual(['Смотрю склад', 'Проверяю данные']);
    expect(chat.snapshot()).toEqual({
      progress: '',
      items: [
        {kind: 'user', text: 'Что на складе?'},
        {kind: 'assistant', text: 'Ответ'},
      ],
    });
    // The history has neither the question refused while busy nor the blank one. The stock result
    // of the first turn is now marked as omitted instead of being sent in full again.
    const next = await ask('А ещё?');
    expect(next.questions).toEqual(['Что на складе?', 'А ещё?']);
    expect(next.results[0]).toHaveProperty('omitted');
  });

  test('a proposal needs no words beside it', async () => {
    const {chat, model} = await setUp();
    scriptTools(model, BUY);
    // A blank answer beside a proposal is replaced by a stock sentence, so the proposal still
    // follows an assistant bubble.
    model.script('assistant', ' ');
    await chat.ask('Купи');
    expect(chat.snapshot().items.slice(1)).toMatchObject([
      {kind: 'assistant', text: 'Подготовил предложения - посмотрите ниже.'},
      {kind: 'proposal', state: 'pending'},
    ]);
  });

  test('no answer of the model breaks the conversation', async () => {
    const {chat, ask, model, last, material} = await setUp();
    const long = 'я'.repeat(25_000);
    // The tool call has empty arguments and the texts have 25 000 characters; the bubble must
    // still show the last one whole.
    model.scriptToolCalls('assistant', [{id: 'a', name: 'get_stock', arguments: ''}], long);
    model.script('assistant', long);
    await chat.ask('Подробно');
    expect(last()).toEqual({kind: 'assistant', text: long});

    const changes = Array(200).fill({id: 'a', price: 1});
    // Sixteen bad calls in one turn: too many or wrong changes, an id that belongs to a material,
    // an unknown tool and 13 pieces of broken JSON.
    const {results} = await ask(
      'Цены',
      ['propose_set_prices', {object_id: null, changes, reason: ''}],
      ['get_object', {object_id: material()}],
      ['drop_tables'],
      ...Array<Wish>(13).fill(['get_price', '{"object_id": ']),
    );
    // The first result belongs to the earlier get_stock call and is skipped. Each of the 16 others
    // must be an error told to the model, after which the turn still ends in an answer.
    expect(results.slice(1)).toEqual(Array(16).fill({error: expect.any(String) as string}));
    expect(last()).toEqual({kind: 'assistant', text: 'Ответ'});
  });

  const message = 'Лимит исчерпан';
  const quota = {
    code: 'quota_exceeded',
    category: 'assistant',
    remaining: 0,
    message,
    resets_at: '2026-04-01',
  };
  // Status 0 stands for a request that is dropped before any answer. The last row answers 200 with
  // a body that doesn't fit the contract, which has to end as an error as well.
  test.each([
    [0, null, NO_NETWORK],
    [402, quota, message],
    [409, 'Нет хода', 'Разговор прервался - отправьте вопрос ещё раз.'],
    [500, 'Сбой', 'Ассистент не ответил: Сбой'],
    [200, {}, 'Ассистент не ответил: ответ сервера не по контракту'],
  ])('status %d gives its bubble and the question back', async (status, detail, text) => {
    const {chat, ask, faults, last} = await setUp();
    await ask('Купи', BUY);
    chat.decide(FIRST, false);
    if (status) faults.answer('/assistant', status, {detail});
    else faults.dropRequest('/assistant');
    chat.type('Неотвеченный');
    // The field is empty as soon as ask has been called, before the answer, so the user can type
    // on while waiting.
    const asked = chat.ask(chat.typed());
    expect(chat.typed()).toBe('');
    chat.type('Следующий');
    await asked;
    expect(last()).toEqual({kind: 'error', text});
    // The unanswered question comes back ahead of what was typed meanwhile, on a line of its own,
    // so neither text is lost.
    expect(chat.typed()).toBe('Неотвеченный\nСледующий');
    // The failed question is absent from the history as a turn of its own; it reaches the model
    // once, as part of the joined text.
    expect((await ask(chat.typed())).questions).toEqual(['Купи', 'Неотвеченный\nСледующий']);
    expect(chat.typed()).toBe('');
  });

  test('nothing is sent without consent', async () => {
    const {chat, ask, last, db, deps} = await setUp({consent: false});
    await chat.ask('Вопрос');
    expect(JSON.stringify(last())).toContain('Ассистент не ответил: Нужно согласие');
    giveAiConsent(db, deps);
    // The question refused for want of consent isn't sent along later: the model sees just the new
    // one.
    expect((await ask('Снова')).questions).toEqual(['Снова']);
  });

  test('a clip is asked as far as it was heard', async () => {
    const {chat, model, files} = await setUp();
    const long = 'я'.repeat(4000);
    files.set(QUESTION.uri, CLIP);
    // Two hearings are queued but one answer, because the first is blank and must end in an error
    // without asking the assistant.
    model.script('assistant_voice', {text: ' '}, {text: long});
    model.script('assistant', 'Ответ');
    for (let count = 0; count < 2; count++) {
      const asked = chat.askByVoice(QUESTION);
      expect(chat.snapshot().progress).toBe('Слушаю');
      await asked;
      expect(chat.snapshot().progress).toBe('');
    }
    expect(chat.snapshot().items).toEqual([
      {kind: 'error', text: 'Не расслышал - скажите ещё раз или напишите.'},
      {kind: 'user', text: long},
      {kind: 'assistant', text: 'Ответ'},
    ]);
    // The bubble keeps all 4000 characters that were heard, while the message to the model is cut
    // at 2900.
    expect(lastTold(model).questions).toEqual([long.slice(0, 2900)]);
  });

  test('a clip stays until it has reached the server', async () => {
    const {chat, model, faults, files} = await setUp();
    files.set(QUESTION.uri, CLIP);
    faults.dropRequest('/llm/assistant-voice');
    await chat.askByVoice(QUESTION);
    // With the first recording gone, sending again can succeed only from the kept copy.
    files.delete(QUESTION.uri);
    faults.dropRequest('/llm/assistant-voice');
    // The second failure leaves a single error bubble, still at place 0, and the clip can be sent
    // once more.
    await chat.sendClipAgain(0);
    model.script('assistant_voice', {text: 'Кто должен?'});
    model.script('assistant', 'Никто');
    // Two presses at once, and another after success, must give one question: one hearing and one
    // answer are queued.
    await Promise.all([chat.sendClipAgain(0), chat.sendClipAgain(0)]);
    await chat.sendClipAgain(0);
    expect(chat.snapshot().items).toEqual([
      {kind: 'error', text: NO_NETWORK},
      {kind: 'user', text: 'Кто должен?'},
      {kind: 'assistant', text: 'Никто'},
    ]);
    // The copy outlives both failed requests and is deleted after the one that got through.
    expect(files.size).toBe(0);
  });
});

describe('deciding', () => {
  test('a decision is final, and is told once', async () => {
    const {chat, ask, db, material} = await setUp();
    const ids = {keep_id: material(), drop_id: material({name: 'Провод'})};
    await ask('Объедини', ['propose_merge_materials', {...ids, reason: ''}], BUY);
    expect(listMaterials(db)).toHaveLength(2);
    // Only the first yes merges. The repeats return null and change nothing, and the late no can't
    // undo it.
    for (const yes of [true, true, false]) expect(chat.decide(FIRST, yes)).toBeNull();
    // Once declined, the purchase opens no form on a later yes.
    for (const yes of [false, true]) expect(chat.decide(FIRST + 1, yes)).toBeNull();
    expect(listMaterials(db)).toHaveLength(1);
    // Both decisions travel with the next question in the order they stand in the chat, and the
    // question after that carries none.
    expect((await ask('Дальше')).question).toBe(
      '[Решения по предложениям: объединить «Провод» в «Кабель» - применено; в «Купить» (1) - отклонено]\nДальше',
    );
    expect((await ask('Ещё')).question).toBe('Ещё');
  });

  test('decisions never push the question out', async () => {
    const {chat, ask, material} = await setUp();
    // The long name makes each title over 150 characters, so eight of them exceed the 1000 allowed
    // for decisions.
    const ids = {keep_id: material({name: 'я'.repeat(150)}), drop_id: material()};
    await ask(
      'Объедини',
      ...Array.from('01234567', (reason): Wish => ['propose_merge_materials', {...ids, reason}]),
    );
    for (let index = 0; index < 8; index++) chat.decide(FIRST + index, false);
    // The prefix is cut to exactly 1000 characters, so whatever follows that point must be the
    // whole question.
    expect((await ask('Дальше')).question?.slice(1000)).toBe('Дальше');
  });

  test('prices wait for the check sheet, and are counted anew after a refusal', async () => {
    const {chat, ask, last, db, deps, workType} = await setUp();
    const [socket] = [workType('Розетка'), workType('Штроба')];
    await ask('Подними', RAISE);
    // A yes without lines writes nothing; it opens the check sheet with the counted changes.
    const {changes} = opened(chat.decide(FIRST, true), 'prices').proposal;
    // Changes the price behind the open sheet, from 100 to 150, so the checked lines no longer
    // start from the current price.
    setWorkTypePrice(db, socket, 150, deps);
    const checked = changes.map(line => ({...line, on: line.workTypeId === socket}));
    expect(chat.decide(FIRST, true, checked)).toBeNull();
    expect(last()).toMatchObject({
      state: 'pending',
      error: expect.stringContaining('Розетка') as string,
    });

    // Asking again without lines counts anew from 150, giving 300, and keeps the ticks from the
    // refused attempt: the second work stays off.
    const {proposal} = opened(chat.decide(FIRST, true), 'prices');
    expect(proposal.changes).toMatchObject([
      {from: 150, to: 300, on: true},
      {from: 100, on: false},
    ]);
    // Turns both ticks over, so the work at 150 is left alone and the other goes from 100 to 200.
    const lines = proposal.changes.map(line => ({...line, on: !line.on}));
    expect(opened(chat.decide(FIRST, true, lines), 'offer').updates).toMatchObject([{price: 200}]);
    // The applied item keeps the checked lines and carries no error from the earlier refusal.
    expect(last()).toEqual({
      kind: 'proposal',
      state: 'applied',
      proposal: {...proposal, changes: lines},
    });
    expect(listWorkTypes(db).map(work => work.default_price)).toEqual([150, 200]);
    // The title counts both lines of the proposal, and the note says that one of the two was
    // applied.
    expect((await ask('Так')).question).toContain('цены по умолчанию (2) - применено (1 из 2)]');
  });

  test('a rise that is proposed twice is made once', async () => {
    const {chat, ask, last, db, workType} = await setUp();
    const [socket] = [workType('Розетка'), workType('Штроба')];
    await ask('Подними', RAISE);
    const {changes} = opened(chat.decide(FIRST, true), 'prices').proposal;
    // Asked before the first rise is applied, so both proposals are made from prices of 100.
    await ask('Так подними же', RAISE);
    const again = chat.snapshot().items.length - 1;
    const checked = changes.map(line => ({...line, on: line.workTypeId === socket}));
    opened(chat.decide(FIRST, true, checked), 'offer');

    // The first work already stands at 200 and drops out of the second proposal; counting it again
    // would have made 400.
    const {proposal} = opened(chat.decide(again, true), 'prices');
    expect(proposal.changes).toMatchObject([{name: 'Штроба', from: 100, to: 200}]);
    opened(chat.decide(again, true, proposal.changes), 'offer');
    expect(last()).toMatchObject({state: 'applied'});
    expect(listWorkTypes(db).map(work => work.default_price)).toEqual([200, 200]);
  });

  test('a price that the card did not name stays as the user has changed it since', async () => {
    const {chat, ask, db, deps, workType} = await setUp();
    const [socket, chasing] = [workType('Розетка'), workType('Штроба')];
    // One rouble is 100 kopecks, the price that the first work already has, so the card names a
    // change for the second work alone.
    const changes = [
      {work_id: socket, price_rub: 1},
      {work_id: chasing, price_rub: 3},
    ];
    await ask('Поставь', ['propose_set_prices', {object_id: null, changes, reason: ''}]);
    setWorkTypePrice(db, socket, 150, deps);
    const {proposal} = opened(chat.decide(FIRST, true), 'prices');
    // The later 150 differs from the asked 100, yet the recount must not bring that work in, since
    // the user never saw it on the card.
    expect(proposal.changes.map(({name}) => name)).toEqual(['Штроба']);
  });

  test('a fix whose sum has changed is shown anew before it is made', async () => {
    const {chat, ask, last, db, deps, material, buy} = await setUp();
    const material_id = material();
    buy(material_id, 2, 50_000);
    createManualWriteoff(db, {material_id, qty: 1}, deps);
    // As another device has entered it, which knew no price.
    db.update(writeoffs).set({cost: 0}).run();
    await ask('Исправь', ['propose_audit_fix', {finding_id: `zero:${material_id}`}]);
    // After the write-off 1 is left at 50 000 and 9 come in at 60 000. The average is 590 000 / 10
    // = 59 000 kopecks, the 590 ₽ expected below.
    buy(material_id, 9, 60_000);
    // The first yes only renews the card with the new sum and a reason; the second one, given on
    // that sum, makes the fix.
    chat.decide(FIRST, true);
    expect(last()).toMatchObject({
      state: 'pending',
      error: expect.stringContaining('цифры изменились') as string,
      proposal: {detail: expect.stringContaining('590 ₽') as string},
    });
    chat.decide(FIRST, true);
    expect(last()).toMatchObject({state: 'applied'});
    expect(zeroCostWriteoffs(db)).toEqual([]);
  });

  test('a form opens once a visit, books once, and is taken in when the chat opens', async () => {
    const {chat, ask, last} = await setUp();
    await ask('Купи', BUY);
    opened(chat.decide(FIRST, true), 'form');
    // The form counts as open until the chat is focused again, so a second press meanwhile doesn't
    // open another.
    expect(chat.decide(FIRST, true)).toBeNull();
    chat.focused();
    const {handoff} = opened(chat.decide(FIRST, true), 'form');
    // A booking that throws passes its error on and leaves the handoff unused, so the next attempt
    // can still succeed.
    expect(() => bookHandoff(handoff, () => expect.unreachable('refused'))).toThrow('refused');
    expect(bookHandoff(handoff, () => 'добавлено 1')).toBe(true);
    // The callback would fail the test if it ran, so false here means that a used handoff is
    // refused before booking.
    expect(bookHandoff(handoff, () => expect.unreachable())).toBe(false);

    expect(last()).toMatchObject({state: 'pending'});
    // The booking happened outside the conversation, which takes it in on subscribing.
    // Unsubscribing at once is enough to show that.
    chat.subscribe(() => {})();
    expect(last()).toMatchObject({state: 'applied'});
    // The text returned by the booking callback becomes the note in brackets.
    expect((await ask('Так')).question).toContain('в «Купить» (1) - сохранено (добавлено 1)]');
  });
});
