/*
 * Gathers the cards that tell a user what needs attention: crew records, refused or unsent work,
 * repeated entries, lacking material, receipts and money. Each builder reads the database and
 * returns an empty list when it has nothing to say; collectInsights joins the lists in a fixed
 * order and drops hidden cards, and homeInsights cuts the result to the configured number. Hiding
 * goes through one JSON setting that hideInsight writes and the next collection reads. The object
 * balances and the repeated entries are worked out once per collection and handed to the builders
 * that need them.
 */
import {and, eq, gte, isNotNull, like, or} from 'drizzle-orm';
import {insightsConfig} from '#/content/insights-config';
import type {InsightsConfig} from '#/content/pack-formats';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {hasAny} from '#/db/has-rows';
import {isRecord} from '#/db/json-members';
import {brigadeLinks, teamDrafts} from '#/db/schema/team';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {RepeatedEntry} from '#/domain';
import {
  byQty,
  capitalized,
  DAY_MS,
  dayFrom,
  formatDate,
  formatPeriod,
  formatRub,
  groupBy,
  negativeStockId,
  OBJECT_STATUSES,
  repeatedEntry,
  sumKopecks,
  toIsoDate,
} from '#/domain';
import {PERHAPS_ENTERED} from '#/domain/under-other-name';
import {commentLine} from '#/ledger/bills/link-comments';
import {openComments} from '#/ledger/bills/open-comments';
import type {ChipKey, RequestChip} from '#/ledger/crews/chips';
import {brigadeChip} from '#/ledger/crews/chips';
import {crewInbox} from '#/ledger/crews/inbox';
import type {CrewRecord} from '#/ledger/crews/guards';
import type {CrewEntity} from '#/ledger/crews/links';
import {isActiveBrigadeObject} from '#/ledger/crews/links';
import {objectRecords} from '#/ledger/crews/potential';
import {brigadeRecordChipState} from '#/ledger/crews/record-status';
import {returnedReports} from '#/ledger/crews/returned-reports';
import {recordReport} from '#/ledger/crews/revisions';
import {dismissalOf, readDismissed, withoutAccepted} from '#/ledger/dismissed-findings';
import {liveReceipts} from '#/ledger/jobs/jobs';
import {objectBalances} from '#/ledger/money/home-money';
import {repeatedEntries, repeatedPayments, repeatedPayouts} from '#/ledger/money/repeated';
import {adviceOnLacking, whatThereWas} from '#/ledger/money/returned-goods';
import {getObject, listObjects} from '#/ledger/objects/objects';
import {takenByBothNorms} from '#/ledger/output/taken-by-both-norms';
import {hadOtherDevice, hasOtherDevice} from '#/ledger/stock/elsewhere';
import {overdrawnSince} from '#/ledger/stock/overdrawn';
import {listTrash} from '#/ledger/trash/trash';
import {allReportDrafts} from '#/server/attention/attention';
import {NO_ACCESS} from '#/team/member/membership';
import {handoversNeedingOwner, handoverText} from '#/team/owner/handovers/handover-rows';
import type {InsightCard} from './insight-card';
import {hadOutputWithoutReceipts} from './missing-receipts';
import type {Balances} from './money-insights';
import {waitingMoney} from './money-insights';

/**
 * Looked up by the entity of a crew record, like RECORDS below, so a new kind of entity needs an
 * entry in both. The literal types of `as const` let openRecord return an exact screen name.
 */
const SCREEN_OF = {outputs: 'output', purchases: 'purchase', writeoffs: 'writeoff'} as const;

/**
 * Setting that maps a card's key or kind to 'never' or to the day it is hidden for. Keys and kinds
 * share this one map, so a key must not equal the kind of some other card.
 */
const HIDDEN = 'insights_hidden';

/** The cards to show now, and how many wait behind them. */
export function homeInsights(
  db: Database,
  now = new Date(),
  balances?: Balances,
): {cards: InsightCard[]; more: number} {
  const cards = collectInsights(db, now, balances);
  const {max_cards} = insightsConfig(db);
  // With max_cards at 5, eight cards give five shown and 3 more; three cards give three shown and
  // 0 more, since Math.max stops the count from going below zero.
  return {cards: cards.slice(0, max_cards), more: Math.max(0, cards.length - max_cards)};
}

/**
 * The order of the spreads is the ranking: homeInsights keeps the front of this list, so moving a
 * builder changes which cards survive the cut. A caller that already has the balances can pass
 * them and spare the default computation. A card goes if its kind or key is marked 'never', or if
 * its key is marked with today's day; a mark from an earlier day no longer matches, so the card
 * comes back without any cleanup.
 */
export function collectInsights(
  db: Database,
  now = new Date(),
  balances: Balances = objectBalances(db),
): InsightCard[] {
  const config = insightsConfig(db);
  const hidden = readHidden(db);
  const today = toIsoDate(now);
  // Needed twice below: for the cards about repeated entries, and by missingIncome, which leaves
  // out shortages on objects where work was entered twice.
  const twice = enteredTwice(db, today);
  return [
    ...crewRecords(db),
    ...crewMaterial(db),
    ...refusedByOwner(db, balances, today),
    ...neverReceived(db, today),
    ...changedTooLate(db, balances, now),
    ...returnedByOwner(db),
    ...customerComments(db, today),
    ...twice.map(entry => repeatedCard(db, entry)),
    ...waitingReceipts(db),
    ...missingIncome(db, now, config, twice),
    ...waitingMoney(db, now, config, balances),
    ...forgottenReceipts(db, now, config),
  ].filter(
    ({kind, key}) => ![hidden[kind], hidden[key]].includes('never') && hidden[key] !== today,
  );
}

function readHidden(db: Database): Record<string, unknown> {
  const hidden = getJsonSetting(db, HIDDEN);
  // A missing or malformed setting counts as nothing hidden.
  return isRecord(hidden) ? hidden : {};
}

/** Hides this card until midnight or for good, or all of its kind for good. */
export function hideInsight(
  db: Database,
  {kind, key}: Pick<InsightCard, 'kind' | 'key'>,
  mode: 'today' | 'done' | 'never',
  deps: ServiceDeps,
  now = new Date(),
): void {
  // For a card whose key equals its kind, such as unparsed_receipts, 'done' and 'never' write the
  // same entry and so have the same effect.
  const entry = {
    today: {[key]: toIsoDate(now)},
    done: {[key]: 'never'},
    never: {[kind]: 'never'},
  }[mode];
  // Earlier marks are spread first, so a new mark replaces an old one under the same name and
  // leaves the rest as they were.
  setJsonSetting(db, HIDDEN, {...readHidden(db), ...entry}, deps);
}

/** What was refused, or undone for the reason that the crew gave, the crew corrects first. */
const isCrewsTurn = ({key, detail}: RequestChip): boolean =>
  key === 'rejected' || (key === 'unaccepted' && detail !== null);

/** What crews wait for, by object, the one with the most records first. */
function crewRecords(db: Database): InsightCard[] {
  // The inbox may be absent, which counts as no waiting records. Rows that the crew must correct
  // first are dropped here, so neither the counts nor the hints below include them.
  const waiting = (crewInbox()?.forOwner(db) ?? []).filter(({chip}) => !isCrewsTurn(chip));
  const reports = crewInbox()?.openReports(db);
  if (waiting.length === 0 && !reports?.size) return [];
  // Cards are built by walking the object list and not these groups, because the name comes from
  // there; a group whose object isn't listed gives no card.
  const byObject = groupBy(waiting, row => row.request.object_id);
  const objects = listObjects(db, OBJECT_STATUSES);
  const records = objects
    .map(({id, name}) => ({id, name, rows: byObject.get(id) ?? []}))
    .filter(({rows}) => rows.length > 0)
    .sort((a, b) => b.rows.length - a.rows.length)
    .map(({id, name, rows}): InsightCard => {
      const count = (key: ChipKey) => rows.filter(({chip}) => chip.key === key).length;
      const [asked, failed] = [count('unaccept_requested'), count('unaccept_failed')];
      const unposted = count('not_posted');
      // Each hint appears only when its count is above zero. The last is for the rows that the
      // three counts don't cover: of 5 rows with 1 asked, 0 failed and 2 unposted, 3 < 5, so 2
      // still await a decision and the hint is added.
      const hints = [
        asked > 0 && `Бригада просит отменить приёмку: ${asked}.`,
        failed > 0 && `Отменить приёмку не вышло: ${failed}. Повторите или оставьте её.`,
        unposted > 0 && `Принято, но не проведено: ${unposted}. В записи сказано, чего не хватает.`,
        asked + failed + unposted < rows.length &&
          'Примите или отклоните записи: до этого в ваших итогах их нет.',
      ];
      return {
        kind: 'crew_records',
        key: `crew_records:${id}`,
        title: `«${name}»: записи бригад ждут вас - ${rows.length}`,
        hint: hints.filter(Boolean).join(' '),
        action: {label: 'Открыть записи', route: 'requests', objectId: id},
      };
    });
  // While records wait, they lead to the report.
  const inReports = objects
    .filter(({id}) => reports?.has(id) && !byObject.has(id))
    .map(({id, name}): InsightCard => ({
      kind: 'crew_records',
      key: `crew_reports:${id}`,
      title: `«${name}»: отчёты бригад ждут вас - ${reports!.get(id)}`,
      hint: 'Примите или верните их: до приёмки это не долг.',
      action: {label: 'Открыть отчёты', route: 'crew_reports', objectId: id},
    }));
  return [...records, ...inReports];
}

/**
 * Accusative forms, because they follow the verb in the title of refusedByOwner.
 */
const RECORDS = {outputs: 'работу', purchases: 'закупку', writeoffs: 'списание'} as const;

/** On a crew's phone: what the owner has refused or given back of late, and counts for nothing until it is put right. */
function refusedByOwner(db: Database, balances: Balances, today: string): InsightCard[] {
  const {request_id, status, body, updated_at} = teamDrafts;
  // An undone acceptance has no status of its own: the draft is pending and its JSON body holds
  // unaccepted_at with a string value. The pattern ends in an opening quote, so a null there
  // doesn't match.
  const isUndone = and(eq(status, 'pending'), like(body, '%"unaccepted_at":"%'));
  const isOfLate = gte(updated_at, dayFrom(today, -DAYS_TO_NOTICE));
  const back = db
    .select({request_id})
    .from(teamDrafts)
    .where(and(or(eq(status, 'rejected'), isUndone), isOfLate))
    .all();
  // Spares the walk through the objects and their records when nothing recent came back.
  if (back.length === 0) return [];
  const requests = new Set(back.map(draft => draft.request_id));
  // The query only narrows the search. The chip decides: a record whose acceptance was undone
  // without a reason passes the query but is dropped by isCrewsTurn.
  return ofOwners(db, balances).flatMap(object_id =>
    objectRecords(db, object_id, null, ['accepted'])
      .filter(({draft}) => draft && requests.has(draft.request_id))
      .map(record => ({
        ...record,
        chip: brigadeChip(brigadeRecordChipState(db, record.entity, record.id)!, 'member'),
      }))
      .filter(({chip}) => isCrewsTurn(chip))
      .map(({entity, id, date, chip: {key, detail}}) => ({
        kind: 'crew_records',
        key: `refused:${id}`,
        title: `«${getObject(db, object_id)!.name}»: заказчик ${key === 'rejected' ? 'отклонил' : 'вернул'} ${RECORDS[entity]} за ${formatDate(date)}`,
        hint: `${detail ? `«${detail}». ` : ''}Поправьте запись или удалите её: заказчик её не учёл.`,
        action: openRecord(entity, id, object_id),
      })),
  );
}

/** On a crew's phone: what the owner had closed the object to before it could leave. Nobody else knows of it. */
function neverReceived(db: Database, today: string): InsightCard[] {
  const {request_id, space, object_id, status, error, updated_at} = teamDrafts;
  // The draft carries the owner's object id, while the card must open the crew's own object. The
  // link translates one to the other, and the space has to match along with the id.
  const link = and(eq(brigadeLinks.space, space), eq(brigadeLinks.owner_object_id, object_id));
  const isOfLate = gte(updated_at, dayFrom(today, -DAYS_TO_NOTICE));
  const left = db
    .select({object: brigadeLinks.object_id, request: request_id})
    .from(teamDrafts)
    .innerJoin(brigadeLinks, link)
    .where(and(eq(status, 'draft'), eq(error, NO_ACCESS), isOfLate))
    .all();
  const requests = new Set(left.map(({request}) => request));
  // Several drafts may belong to one object; the set makes one card of them.
  return [...new Set(left.map(({object}) => object))].flatMap(objectId => {
    const records = objectRecords(db, objectId).filter(
      ({draft}) => draft && requests.has(draft.request_id),
    );
    // The card's key is taken from the last record, so when another unsent record becomes the
    // last, the key changes and a card hidden earlier shows again. Drafts that match no record
    // give no card.
    const last = records.at(-1);
    if (!last) return [];
    // Of an edit the owner has the version that he accepted.
    const missing = sumKopecks(records.map(({accepted, amount}) => (accepted ? 0 : amount)));
    // The sum leaves out accepted records: one new record of 5 000 and one edit of an accepted
    // record report two records but only 5 000. At zero the hint names no sum. A single record
    // opens directly, several open the object.
    return {
      kind: 'crew_records',
      key: `never_received:${last.id}`,
      title: `«${getObject(db, objectId)!.name}»: не отправлено заказчику записей - ${records.length}`,
      hint: `Он закрыл вам доступ раньше${missing > 0 ? ` и не знает о ${formatRub(missing)}` : ''}. Договоритесь с ним.`,
      action:
        records.length === 1
          ? openRecord(last.entity, last.id, objectId)
          : {label: 'Открыть объект', route: 'object', objectId},
    };
  });
}

/**
 * Only objects present in the balances are considered, so a caller that passes its own balances
 * also sets which objects the crew cards cover.
 */
const ofOwners = (db: Database, balances: Balances) =>
  [...balances.keys()].filter(id => isActiveBrigadeObject(db, id));

const openRecord = (entity: CrewEntity, id: string, object_id: string) =>
  ({
    label: 'Открыть запись',
    route: 'record',
    target: {screen: SCREEN_OF[entity], id, object_id},
  }) as const;

/** On a crew's phone: changes that met the acceptance, and count for nothing unless he asks to undo it. */
function changedTooLate(db: Database, balances: Balances, now: Date): InsightCard[] {
  const {status, error} = teamDrafts;
  // A cheap test before the per-object work: without a draft that failed to go and without
  // deletions of accepted records there is nothing to tell.
  const hasEdits = hasAny(db, teamDrafts, and(eq(status, 'draft'), isNotNull(error)));
  const deleted = listTrash(db, {now: () => now.toISOString()}, 'accepted');
  if (!hasEdits && deleted.length === 0) return [];
  // Leaves out records for which asking is pointless or already done: those from an earlier
  // account, those with a request on the way, and those that recordReport finds in a report.
  const mayAsk = ({entity, id}: CrewRecord) => {
    const state = brigadeRecordChipState(db, entity, id)!;
    const isAsked = state.from_earlier_account || state.unaccept_requested_at;
    return !isAsked && !recordReport(db, entity, id);
  };
  return ofOwners(db, balances).flatMap(object_id => {
    const {name} = getObject(db, object_id)!;
    const edits = objectRecords(db, object_id)
      .filter(record => record.accepted && record.draft?.status === 'draft' && mayAsk(record))
      .map(({entity, id, date}) => ({
        key: `too_late:${id}`,
        title: `«${name}»: правка за ${formatDate(date)} не дошла`,
        hint: 'Заказчик успел принять прежнюю запись, и считается она. Попросите отменить приёмку - правка уйдёт сама.',
        action: openRecord(entity, id, object_id),
      }));
    // Edits and deletions use the same key pattern, so a mark made on one also hides the other for
    // the same record. The `!` on accepted relies on the 'accepted' filter given to listTrash.
    const deletions = deleted
      .filter(row => row.object_id === object_id && mayAsk(row.accepted!))
      .map(({accepted, record_date}) => ({
        key: `too_late:${accepted!.id}`,
        title: `«${name}»: удаление записи за ${formatDate(record_date!)} не дошло`,
        hint: 'Заказчик успел её принять, и у него она считается. Попросите в корзине отменить приёмку - удаление уйдёт само.',
        action: {label: 'Открыть корзину', route: 'trash'} as const,
      }));
    return [...edits, ...deletions].map(card => ({kind: 'crew_records', ...card}));
  });
}

/** On a crew's phone: a report that brings no money until it is sent again. */
function returnedByOwner(db: Database): InsightCard[] {
  const returned = returnedReports(db);
  // Drafts are read only when some report was returned. The map gives the reason by report id,
  // which becomes the hint.
  const drafts = returned.size > 0 ? allReportDrafts(db) : [];
  return drafts
    .filter(({id, objectId}) => returned.has(id) && isActiveBrigadeObject(db, objectId))
    .map(({id, objectId, objectName, ...period}) => ({
      kind: 'crew_records',
      key: `returned:${id}`,
      title: `«${objectName}»: отчёт за ${formatPeriod(period)} вернули`,
      hint: `${capitalized(returned.get(id)!)}. Поправьте его и отправьте снова.`,
      action: {label: 'Открыть объект', route: 'object', objectId},
    }));
}

/** What crews say they never got, and what they give back. */
function crewMaterial(db: Database): InsightCard[] {
  const byCrew = groupBy(handoversNeedingOwner(db), ({member_id}) => member_id);
  return [...byCrew].map(([crewId, handovers]) => {
    // The first handover gives both the crew's name and the key. Once another one heads the group,
    // the key is new and a hidden card returns.
    const [{id, brigade}] = handovers;
    return {
      kind: 'crew_records',
      key: `crew_material:${id}`,
      title: `${brigade ? `«${brigade}»` : 'Бригада'}: материал ждёт вас - ${handovers.length}`,
      hint: handovers.map(handoverText).join('\n'),
      action: {label: 'Открыть материал', route: 'crew_material', crewId},
    };
  });
}

const PERHAPS_DONE = 'Новая версия отчёта уже отправлена: если всё исправлено, скройте.';

/** Each has a key of its own: it is dealt with once, and the next one is told. */
function customerComments(db: Database, today: string): InsightCard[] {
  // DAYS_TO_NOTICE is declared further down, which works because it is read only when the function
  // is called, after the module has loaded.
  const since = dayFrom(today, -DAYS_TO_NOTICE);
  return openComments(db, since).map(({report, objectName, comment, isBeforeLast}) => ({
    kind: 'customer_comment',
    key: `customer_comment:${report.id}:${comment.created_at}`,
    title: `«${objectName}»: заказчик написал к отчёту за ${formatPeriod(report)}`,
    // It may have been about more than the bill.
    hint: commentLine(comment) + (isBeforeLast ? `\n${PERHAPS_DONE}` : ''),
    action: {label: 'Открыть объект', route: 'object', objectId: report.objectId},
  }));
}

/** What is older stands in the object's feed or in the data check. */
const DAYS_TO_NOTICE = 30;

/**
 * Two devices may each have entered it while they had no network. A payment would leave the next bill paid, and a
 * payout the crew unpaid; a desk on which nothing else is entered isn't known as a device. Material is taken twice on one
 * device, too.
 */
function enteredTwice(db: Database, today: string): readonly RepeatedEntry[] {
  const since = dayFrom(today, -DAYS_TO_NOTICE);
  // With another device known, every kind that repeatedEntries covers is compared within the
  // window. Otherwise only payments, payouts and material taken twice are looked at, and the first
  // two are called without a start day.
  const entries = hadOtherDevice(db)
    ? repeatedEntries(db, since)
    : [...repeatedPayments(db), ...repeatedPayouts(db), ...takenByBothNorms(db, {since})];
  return withoutAccepted(db, entries);
}

/**
 * All repeated entries share the kind repeated_payment, whether payment, payout or work, so hiding
 * the kind for good silences them all. An entry without an object is shown with an empty object
 * name.
 */
function repeatedCard(db: Database, entry: RepeatedEntry): InsightCard {
  const object_name = getObject(db, entry.object_id ?? '')?.name ?? '';
  const {id, title, detail: hint} = repeatedEntry({...entry, object_name});
  const action = {label: 'Открыть запись', route: 'record', target: entry.target} as const;
  return {kind: 'repeated_payment', key: id, title, hint, action};
}

function waitingReceipts(db: Database): InsightCard[] {
  const jobs = liveReceipts(db);
  if (jobs.length === 0) return [];
  // One voice job among the waiting ones switches the wording for the whole card, because a
  // purchase that was dictated can't be called an unread receipt.
  const [one, many, all] = jobs.some(({kind}) => kind === 'voice_receipt')
    ? ['Непроведённая закупка', 'Непроведённых закупок', 'Закупки']
    : ['Неразобранный чек', 'Неразобранных чеков', 'Снятые чеки'];
  return [
    {
      kind: 'unparsed_receipts',
      key: 'unparsed_receipts',
      title: jobs.length === 1 ? one : `${many}: ${jobs.length}`,
      hint: `${all} ещё не проведены - материал не на складе, маржа объектов завышена.`,
      action: {label: 'Разобрать', route: 'jobs'},
    },
  ];
}

function missingIncome(
  db: Database,
  now: Date,
  {writeoff_window_days}: InsightsConfig,
  twice: readonly RepeatedEntry[],
): InsightCard[] {
  const since = new Date(now.getTime() - writeoff_window_days * DAY_MS).toISOString();
  // Work that stands there twice has taken its material twice.
  const doubled = twice.flatMap(entry => (entry.target.screen === 'output' ? entry.object_id : []));
  const dismissed = readDismissed(db);
  // The dismissal is looked up by the place and the present quantity together, not by the material
  // alone. Place is compared with object ids from the repeated work, so a shortage there waits
  // until the repetition is settled.
  const materials = overdrawnSince(db, since).filter(({id, place, own_qty: amount}) => {
    const isDismissed = dismissed.includes(dismissalOf({id: negativeStockId(id, place), amount}));
    return !isDismissed && !doubled.includes(place);
  });
  const [first] = materials;
  if (!first) return [];
  const names = materials.slice(0, 3).map(material => material.name);
  // Five materials give three names and "и ещё 2"; three or fewer give no tail.
  const rest = materials.length > 3 ? ` и ещё ${materials.length - 3}` : '';
  const {material, found, move} = adviceOnLacking(db, materials);
  const came = whatThereWas(db, materials);
  const {need} = first;
  // When the shortage belongs to a particular object, the title names it and uses the quantity
  // lacking there. Otherwise the material's own balance is below zero and its sign is turned: -4
  // is told as 4. Both values serve only the title for a single material.
  const [on, qty] = need
    ? [` на «${getObject(db, need.to)!.name}»`, need.lacking]
    : ['', -first.own_qty];
  // The action goes from the most specific to the least: a move that would cover the lack, then
  // the material to look at, then entering a receipt. The hint likewise prefers what was found
  // over the general advice.
  return [
    {
      kind: 'writeoff_no_income',
      key: 'writeoff_no_income',
      title:
        materials.length === 1
          ? `«${first.name}»${on}: списано ${byQty(qty, first.unit)} больше, чем ${on ? 'там было' : came}`
          : `Списано больше, чем ${came}: ${names.join(', ')}${rest}`,
      hint: found
        ? `${found}.`
        : `Похоже, не внесён чек или списан не тот материал. Внесите приход (привёз заказчик - отметьте «Материал заказчика»), поправьте списание или норму. ${PERHAPS_ENTERED}.`,
      action: move
        ? {label: 'Переместить', route: 'move', move}
        : material
          ? {
              label: 'Открыть материал',
              route: 'record',
              target: {screen: 'material', id: material.id},
            }
          : {label: 'Внести чек', route: 'receipt'},
    },
  ];
}

function forgottenReceipts(db: Database, now: Date, {evening_hour}: InsightsConfig): InsightCard[] {
  // The hour is local and whole: with evening_hour at 18, the card can't appear at 17:59 but can
  // from 18:00 to midnight. The hour is tested first, so the database isn't asked earlier in the
  // day.
  if (now.getHours() < evening_hour || !hadOutputWithoutReceipts(db, now)) return [];
  // With another device in use, the receipts may be there, so the title speaks only of this one
  // and the hint makes no promise about the report.
  const isElsewhere = hasOtherDevice(db);
  return [
    {
      kind: 'today_no_receipts',
      key: 'today_no_receipts',
      title: `Сегодня была работа, а чеков ${isElsewhere ? 'здесь ' : ''}нет`,
      hint: isElsewhere
        ? 'Что-то докупал и не внёс на другом устройстве? Сфотографируйте чек - разберу потом.'
        : 'Что-то докупал? Сфотографируйте чек - разберу потом, в отчёт попадёт.',
      action: {label: 'Чек на потом', route: 'receipt_later'},
    },
  ];
}
