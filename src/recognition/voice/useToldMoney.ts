import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {dayInWords, formatRub, kopecksToInput} from '#/domain';
import type {Job} from '#/ledger/jobs/jobs';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {confirmationOf} from '#/recognition/jobs/confirmation-route';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import type {IconName} from '#/ui/kit/Icon';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {purchasesRoute} from '#/widgets/forms/ask-about-bought';
import {boughtApart} from './bought-days';
import type {Dictation} from './dictation';
import type {ToldMoney} from './draft';
import type {Entered} from './entered-money';
import {placedMoney, sumToEnter} from './placed-money';
import type {MoneyDraft, ToldEntry, ToldForm} from './told-money';
import {formOf, noteOf} from './told-money';

interface Form {
  advice: string;
  title: string;
  correction: string;
  icon: IconName;
  pathname: '/cash/new' | '/team/reports' | '/purchase/new' | '/stock-history';
}

const PURCHASE = {
  correction: 'Исправить закупку',
  icon: 'boxes',
  pathname: '/purchase/new',
} as const;

const FORMS: Record<ToldForm, Form> = {
  paid: {
    advice: 'Оплату, аванс или расход внесите в форме: голосом они не записываются.',
    title: 'Платёж / расход',
    correction: 'Исправить платёж',
    icon: 'wallet',
    pathname: '/cash/new',
  },
  payout: {
    advice: 'Выплату бригаде внесите в форме: голосом она не записывается.',
    title: 'Выплата бригаде',
    correction: 'Исправить выплату',
    icon: 'wallet',
    pathname: '/team/reports',
  },
  bought: {...PURCHASE, advice: 'Купленное внесите приходом.', title: 'Приход вручную'},
  returned: {...PURCHASE, advice: 'Возврат уменьшает закупку.', title: 'Найти закупку'},
  amended: {...PURCHASE, advice: 'Вы поправляете закупку.', title: 'Найти закупку'},
  corrected: {
    ...PURCHASE,
    advice: 'Вы поправляете закупку: откройте её и впишите верную цену.',
    title: 'Найти закупку',
    pathname: '/stock-history',
  },
};

export interface ToldCard extends Pick<ToldEntry, 'own'> {
  key: string;
  words: string;
  text: string;
  isEntered: boolean;
  /** Holds a payment that is to be entered first. */
  ahead: Job | undefined;
  /** Leads to the form. */
  button: ToldButton;
  /** To a payment that may be the very one, and stand with another customer. */
  correct?: ToldButton;
  /** A purchase can wait to be checked, until its receipt is photographed. */
  putOff?: () => void;
}

export const isSettled = ({words, isEntered}: ToldCard): boolean => words === '' || isEntered;

type ToldButton = {title: string; icon: IconName; onPress: () => void};

/** What was told of money beside the work, and the way to enter it; nothing is read while that isn't `wanted`. */
export function useToldMoney(
  dictation: Dictation,
  {wentToEnter, paidLater, isPlaced}: MoneyDraft,
  onGo: (told: string) => void,
  wanted = true,
): ToldCard[] {
  const {job, result} = dictation;
  const db = useWorkspaceDb();
  const [{entries, names}] = useDbQuery(() => {
    const draft = {wentToEnter, paidLater, isPlaced};
    const told = (what: ToldMoney) =>
      placedMoney(db, dictation, draft, what).map(entry => ({
        ...entry,
        ...FORMS[formOf(entry, what)],
        ...(what === 'paid' && sumToEnter(db, dictation, entry)),
      }));
    const entries = wanted ? [...told('paid'), ...told('bought')] : [];
    return {entries, names: objectNames(db)};
  }, [db, dictation, wentToEnter, paidLater, isPlaced, wanted]);
  const inBooks = ({date, amount, object_id}: Entered) =>
    [dayInWords(date), placeName(names, object_id), formatRub(amount)].join(' · ');
  const textOf = (entry: ToldEntry & Form) => {
    const {words, entered, like, last, corrects, waiting, before, advice} = entry;
    if (entered) return `«${words}» - уже в учёте: ${inBooks(entered)}.`;
    if (corrects) return `«${words}». В учёте: ${inBooks(corrects)}.`;
    if (waiting && !like) return `«${words}»: это уже разобрано и ждёт проверки.`;
    const known = like ?? last;
    const similar = known ? ` Похожее есть: ${inBooks(known)}.` : '';
    const counted = before ? ` Из этого уже внесено ${formatRub(before)}.` : '';
    return words ? `Проверьте, есть ли в учёте: «${words}».${counted}${similar} ${advice}` : advice;
  };
  return entries.map(entry => {
    const {key, words, sum, entered, like, corrects, title, correction, icon, pathname} = entry;
    const {date, objectId, site, payer, is_expense, crew, waiting, own, ahead} = entry;
    const amount = sum ? kopecksToInput(sum) : undefined;
    // The form of a payment doubts no object that he has named.
    const named = pathname === '/cash/new' ? {site: site ?? result.site ?? undefined} : {};
    const whose = objectId
      ? {objectId, ...named}
      : {site: site ?? undefined, payer: payer ?? undefined};
    // A correction is added to what stands there, and tells all where nothing does.
    const note = corrects?.note ? words : noteOf(entry);
    const typed = crew
      ? {crew, date, amount}
      : {...whose, date, amount, note, kind: is_expense ? 'out' : 'in'};
    // Where only he knows which object it was for, it is to be chosen.
    const right = entry.isMisplaced ? {objectId: '', ...whose} : {};
    const params = corrects ? {editId: corrects.id, amount, note, ...right} : typed;
    const wayTo = (title: string, params: Record<string, string | undefined>) => {
      const onPress = () => {
        onGo(key);
        router.push(pathname === '/stock-history' ? purchasesRoute() : {pathname, params});
      };
      return {title, icon, onPress};
    };
    const isRead =
      pathname === '/purchase/new' && !corrects && Boolean(entry.is_return || entry.items?.length);
    const place = {object_id: objectId ?? null, date};
    const read = () => waiting ?? boughtApart(db, job, entry, place, seedDeps);
    const toWaiting = (waiting || isRead) && {
      title: 'Открыть закупку',
      icon,
      onPress: () => {
        onGo(key);
        const {pathname, params} = confirmationOf(read());
        // Its paper was photographed on whatever object was open.
        const named = waiting !== own && site ? {site} : {};
        router.push({pathname, params: {...params, ...named}});
      },
    };
    // It may be the very one, which went to another customer.
    const isElsewhere = like?.object_id && objectId && like.object_id !== objectId;
    const mayBeIt =
      like?.category === 'customer_payment' ||
      (isElsewhere && (like.purchase_id ? like.purchase_id === like.id : entry.isMisplaced));
    // What it was spent on stands there, and the customer reads it.
    const added = is_expense ? undefined : words;
    return {
      ...{key, words, text: textOf(entry), isEntered: entered !== undefined, own, ahead},
      ...(toWaiting && {putOff: () => void read()}),
      button: toWaiting || wayTo(corrects ? correction : title, params),
      ...(mayBeIt &&
        !corrects && {
          correct: wayTo(correction, {editId: like.id, objectId, note: added, ...right}),
        }),
    };
  });
}
