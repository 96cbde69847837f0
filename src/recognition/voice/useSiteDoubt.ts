import {seedDeps} from '#/db/app-db';
import {setObjectStatus} from '#/ledger/objects/objects';
import {closedPricesNote} from '#/ledger/prices/object-price-list';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewObject} from '#/widgets/forms/created-object';
import type {Dictation} from './dictation';
import type {VoiceConfirmDraft} from './draft';
import {allSites, siteMeant, siteOf, sitesCalled} from './other-object';
import type {ToldCard} from './useToldMoney';

export interface SiteDoubt extends Pick<ToldCard, 'text'> {
  /** Takes the day to the object that he named. */
  button?: ToldCard['button'];
}

/** Where he named another object than the chosen one, or several. */
export function useSiteDoubt(
  {object, unknownSite, result: {site, items}}: Dictation,
  draft: VoiceConfirmDraft,
  move: (objectId: string) => void,
): SiteDoubt | null {
  const db = useWorkspaceDb();
  const makeObject = useNewObject(move);
  const [sites] = useDbQuery(() => allSites(db), [db], {still: true});
  // Where corrected work belongs, its card says.
  const isCorrection = draft.items.length > 0 && draft.items.every(line => line.corrects);
  const named = draft.keepsRest || isCorrection ? null : site;
  const meant = siteMeant(named, object, sites);
  const finished = meant && meant.status !== 'active' ? meant.id : null;
  const [oldPrices] = useDbQuery(() => finished && closedPricesNote(db, finished), [db, finished]);
  const said = `Вы сказали «${site}», а выбран «${object.name}».`;
  if (!meant) {
    const isUnknown = unknownSite && !isCorrection;
    if (isUnknown) {
      return {text: said, button: {title: 'Новый объект', icon: 'plus', onPress: makeObject}};
    }
    if (!siteOf(named, object, sites)) return {text: said};
    const isWhole = !draft.keepsRest && draft.items.length === items.length;
    if (!isWhole || sitesCalled(site, sites).length < 2) return null;
    const advice =
      'Снимите работы и материал другого объекта и включите «Снятые работы»: они останутся черновиком.';
    return {text: `Вы сказали «${site}». ${advice}`};
  }
  const {id, name} = meant;
  return {
    text: [said, oldPrices].filter(Boolean).join(' '),
    button: {
      title: finished ? `Вернуть «${name}» в работу и перенести` : `Перенести на «${name}»`,
      icon: 'arrow-left-right',
      onPress: () => {
        const reopen = () => setObjectStatus(db, id, 'active', seedDeps);
        if (!finished || attempt(reopen)) move(id);
      },
    },
  };
}
