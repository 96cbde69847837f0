import type {MaterialTerms} from '#/ledger/crews/terms';

/** The owner's choice: who pays for material a crew buys. */
export const TERMS_LABEL: Record<MaterialTerms, string> = {
  compensate: 'Компенсирую закупки',
  member: 'Материал за счёт бригады',
  given_only: 'Только мой материал',
};

export const TERMS_HINT: Record<MaterialTerms, string> = {
  compensate:
    'Бригада покупает сама, вы компенсируете по чеку целиком. Неизрасходованный остаток - ваш: переместите его на следующий объект и передайте бригаде там.',
  member:
    'Бригада покупает за свой счёт: не компенсируется, в ваш учёт не проводится. Остаток того, что вы уже компенсировали, - ваш: он спишется, когда бригада его израсходует.',
  given_only:
    'Материал даёте вы. Мелкую докупку бригады компенсируете, только если согласились на эту закупку.',
};

/** The same terms as the crew reads them; it calls the owner its customer. */
export const TERMS_MEMBER: Record<MaterialTerms, string> = {
  compensate: 'материал компенсирует заказчик (остаток - его)',
  member: 'материал за ваш счёт',
  given_only: 'материал заказчика; докупку компенсирует, если согласится',
};

export const TERMS_OPTIONS = (['compensate', 'member', 'given_only'] as const).map(value => ({
  value,
  label: TERMS_LABEL[value],
}));
