import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import {SerialChain} from '#/domain/waiting/serial-chain';
import type {FormerCrews} from '#/ledger/crews/former-crews';
import {handOnMeanings} from '#/ledger/crews/material-names';
import {setTeamNotice, teamNotice} from '#/server/attention/team-notice';
import type {TeamApi} from '#/server/client/team/team-api';
import type {MaterialTermsView, Member, Rate} from '#/server/formats/team/crews';
import {ifOffered} from '#/sync/pass/failures';

// Who joins again is another crew to the server, which knows nothing of what was agreed with him before.

export type AgreementsApi = Pick<
  TeamApi,
  'rates' | 'saveRates' | 'materialTerms' | 'saveMaterialTerms'
>;

/** By crew. What an app that was ended has begun, the next one goes on with. */
type Continued = Readonly<Partial<Record<string, 'begun' | 'done'>>>;

const continued = (db: Database) => (getJsonSetting(db, 'crews_continued') ?? {}) as Continued;

const chain = new SerialChain();

/** Gives crews that have joined again the rates and terms under which they worked before, once. */
export function continueCrews(...args: Parameters<typeof continueInTurn>): Promise<void> {
  // A screen that waits for this shows what stands, and what is changed there then must stay.
  return chain.run(() => continueInTurn(...args));
}

async function continueInTurn(
  db: Database,
  api: AgreementsApi,
  space: string,
  members: readonly Member[],
  deps: ServiceDeps,
): Promise<void> {
  const announced = members.filter(member => noticeOf(member) === teamNotice(db));
  if (announced.length > 0 && announced.every(member => member.revoked_at)) {
    setTeamNotice(db, null, deps);
  }
  for (const member of members) {
    const {id} = member;
    const before = member.revoked_at ? undefined : otherCrews(members, member)[0];
    if (!before || continued(db)[id] === 'done') continue;
    const note = (state: 'begun' | 'done') =>
      setJsonSetting(db, 'crews_continued', {...continued(db), [id]: state}, deps);
    const [was, now] = [
      await agreedWith(api, space, before.id, member.objects),
      await agreedWith(api, space, id, member.objects),
    ];
    // What the owner has settled anew counts.
    if (!isSettled(now) || continued(db)[id] === 'begun') {
      note('begun');
      const count = await takeOver(api, space, id, was, now);
      if (count > 0) setTeamNotice(db, noticeOf(member), deps);
    }
    handOnMeanings(db, before.id, id, deps);
    note('done');
  }
}

function noticeOf({name}: Member): string {
  const crew = name?.trim() ? `Бригада «${name.trim()}»` : 'Бригада';
  return `${crew} снова работает у вас: она начала с прежних расценок и условий по материалам`;
}

/** What else he was or is, the last one first. He can join again only after his access has ended. */
function otherCrews(members: readonly Member[], {id, account_id}: Member): Member[] {
  const endOf = ({revoked_at}: Member) => Date.parse(revoked_at ?? '9999-12-31');
  return members
    .filter(member => member.id !== id && member.account_id === account_id)
    .sort((a, b) => endOf(b) - endOf(a));
}

export function formerCrews(members: readonly Member[]): FormerCrews {
  const joinedAgain = members.flatMap(member => {
    const others = otherCrews(members, member);
    return others.length > 0 ? [[member.id, others.map(({id}) => id)] as const] : [];
  });
  return Object.fromEntries(joinedAgain);
}

interface Agreed {
  /** Null from a server that knows of none. */
  terms: MaterialTermsView | null;
  /** With those of single objects, under their ids. */
  rates: {object: string | null; rates: Rate[]}[];
}

async function agreedWith(
  api: AgreementsApi,
  space: string,
  crew: string,
  objects: readonly string[],
): Promise<Agreed> {
  const rates: Agreed['rates'] = [];
  for (const object of [null, ...objects]) {
    const listed = await api.rates(space, crew, object);
    rates.push({object, rates: listed.filter(rate => isOwn(rate, object))});
  }
  const terms = await ifOffered(api.materialTerms(space, crew));
  return {terms: terms?.enabled ? terms : null, rates};
}

/** Whether it was set just there. */
function isOwn({updated_at, source}: Rate, object: string | null): boolean {
  return object ? source === 'object' : updated_at !== null;
}

function isSettled({terms, rates}: Agreed): boolean {
  const isTermSet = Boolean(terms?.updated_at) || terms?.objects.some(({exception}) => exception);
  return isTermSet === true || rates.some(list => list.rates.length > 0);
}

/** Gives how much there was to take. */
async function takeOver(
  api: AgreementsApi,
  space: string,
  crew: string,
  was: Agreed,
  now: Agreed,
): Promise<number> {
  let count = 0;
  for (const [index, {object, rates}] of was.rates.entries()) {
    const known = new Set(now.rates[index]!.rates.map(rate => rate.work_type_id));
    const lacking = rates.filter(rate => !known.has(rate.work_type_id));
    const changes = lacking.map(({work_type_id, mode, value}) => ({work_type_id, mode, value}));
    if (changes.length > 0) await api.saveRates(space, crew, changes, object);
    count += changes.length;
  }
  const {terms} = now;
  if (!was.terms || !terms) return count;
  if (was.terms.mode !== terms.mode) {
    await api.saveMaterialTerms(space, crew, was.terms.mode);
    count++;
  }
  for (const {object_id, mode, exception} of was.terms.objects) {
    const present = terms.objects.find(other => other.object_id === object_id);
    if (!exception || !present || present.exception) continue;
    await api.saveMaterialTerms(space, crew, mode, object_id);
    count++;
  }
  return count;
}
