/*
 * Compares the site heard in a dictation with the object chosen for it and gives a card to show,
 * or null when there is nothing to ask. All database reads come first, then the outcomes are tried
 * in order: a single other match, guesses where the telling settled no site, and last a plain
 * advice when several sites matched. A button ends in `move`, in the object's price screen or in
 * `askForObject`, so the hook itself writes nothing until one is pressed.
 */
import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {asSaid, sitesCalled, sitesLike, tellApart} from '#/domain';
import {perhapsNotOpen} from '#/ledger/crews/memberships';
import type {BuildingObject} from '#/ledger/objects/objects';
import {setObjectStatus} from '#/ledger/objects/objects';
import {allSites, siteOfTelling, sitesCalledSo} from '#/ledger/output/told-site';
import {closedPricesNote} from '#/ledger/prices/object-price-list';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {useNewObject} from '#/widgets/forms/created-object';
import {whereabouts} from '#/widgets/places/place-options';
import type {Dictation} from './dictation';
import type {VoiceConfirmDraft} from './draft';
import {newObjectTold} from './other-object';
import type {ToldCard} from './useToldMoney';

export interface SiteDoubt extends Pick<ToldCard, 'text'> {
  /** Each takes the day to an object that he may have named. */
  buttons: ToldCard['button'][];
}

/**
 * Counts existing objects only: the button for a new one is added after the cut, so a card can
 * hold four.
 */
const MOST_OFFERED = 3;

/** Where he named another object than the chosen one, or several. */
export function useSiteDoubt(
  dictation: Dictation,
  draft: VoiceConfirmDraft,
  move: (objectId: string) => void,
  askForObject: ReturnType<typeof useNewObject>,
): SiteDoubt | null {
  const {object, unknownSite, result} = dictation;
  const {site} = result;
  const db = useWorkspaceDb();
  const [sites] = useDbQuery(() => allSites(db), [db], {still: true});
  // Where corrected work belongs, its card says.
  const isCorrection = draft.items.length > 0 && draft.items.every(line => line.corrects);
  // Null empties `called` below, so a correction has neither `meant` nor `others` and ends in
  // null.
  const named = isCorrection ? null : site;
  const [called] = useDbQuery(() => sitesCalled(site, allSites(db)), [db, site], {still: true});
  const [first, ...others] = named ? called : [];
  // Needs exactly one match that isn't the chosen object. With matches A and B, `others` is [B]
  // and this stays null, even if one of them is chosen.
  const meant = first && others.length === 0 && first.id !== object.id ? first : null;
  const {isPlaced} = draft;
  const [told] = useDbQuery(
    () => siteOfTelling(db, dictation, {isPlaced}),
    [db, dictation, isPlaced],
    {still: true},
  );
  const [calledBefore] = useDbQuery(
    () => {
      const known = unknownSite ? sitesCalledSo(db, unknownSite) : new Set();
      return known.size > 0 ? allSites(db).filter(({id}) => known.has(id)) : [];
    },
    [db, unknownSite],
    {still: true},
  );
  const [notOpen] = useDbQuery(() => perhapsNotOpen(db), [db], {still: true});
  const asTold = `Вы сказали «${asSaid(site ?? '')}»`;
  const said = `${asTold}, а выбран «${object.name}».`;
  const wayTo = ({id, name, status}: BuildingObject): ToldCard['button'] => {
    const isFinished = status !== 'active';
    return {
      title: isFinished ? `Вернуть «${name}» в работу и перенести` : `Перенести на «${name}»`,
      icon: 'arrow-left-right',
      onPress: () => {
        // The status is set before `goOn` runs, and a failed attempt stops there, so the day isn't
        // moved to an object that is still finished.
        const reopen = (goOn: () => void) => {
          if (!isFinished || attempt(() => setObjectStatus(db, id, 'active', seedDeps))) goOn();
        };
        const take = () => reopen(() => move(id));
        const oldPrices = closedPricesNote(db, id);
        if (!oldPrices) return take();
        // Reopens the object and shows its prices, but leaves the day where it is: `move` isn't
        // called on this way.
        const checkPrices = () =>
          reopen(() => router.push({pathname: '/object/[id]/price', params: {id}}));
        appAlert('Вернуть в работу?', `${name}\n\n${oldPrices}`, [
          {text: 'Отмена', style: 'cancel'},
          {text: 'Вернуть и проверить цены', onPress: checkPrices},
          {text: 'Вернуть и перенести', onPress: take},
        ]);
      },
    };
  };
  const {name, customer} = newObjectTold(site);
  const newObject: ToldCard['button'] = {
    title: 'Новый объект',
    icon: 'plus',
    onPress: () => askForObject(undefined, name, customer),
  };
  // A customer may have a namesake.
  if (meant) return {text: said, buttons: [wayTo(meant), newObject]};
  if (!isCorrection && !told) {
    // A customer may have several.
    const likely = sitesLike(named, sites);
    // Objects from `calledBefore` serve only when `sitesLike` finds none. `tellApart` gets the
    // whole list before it is cut.
    const buttons = tellApart(likely.length > 0 ? likely : calledBefore, whereabouts)
      .slice(0, MOST_OFFERED)
      .map(wayTo);
    const text = unknownSite && notOpen ? `${said} ${notOpen}` : said;
    return {text, buttons: [...buttons, newObject]};
  }
  // Reached by corrections and by tellings that did settle a site; only several matches are still
  // worth a word.
  if (others.length === 0) return null;
  const advice = 'Снимите работы и материал другого объекта и расскажите о них отдельно.';
  return {text: `${asTold}. ${advice}`, buttons: []};
}
