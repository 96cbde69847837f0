import type {MaterialTerms} from '#/ledger/crews/terms';
import type {MaterialTermsView} from '#/server/formats/team/crews';
import {TERMS_OPTIONS} from '#/widgets/crews/terms-texts';

type ObjectTerms = MaterialTermsView['objects'][number];

/** What the server offers, and the terms in force even where it offers them no longer. */
export function termsOptions(offered: readonly MaterialTerms[], inForce: MaterialTerms | null) {
  return TERMS_OPTIONS.filter(({value}) => value === inForce || offered.includes(value));
}

export function objectTermsChoice(offered: readonly MaterialTerms[], object: ObjectTerms) {
  const own = object.exception ? object.mode : null;
  return {
    options: [{value: 'inherit', label: 'Как у бригады'} as const, ...termsOptions(offered, own)],
    value: own ?? ('inherit' as const),
  };
}
