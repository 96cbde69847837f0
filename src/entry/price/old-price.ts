import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {formatRub, perUnit, qtyWithUnit} from '#/domain';
import {correctRecordedPrice, workAtOldPrice} from '#/ledger/output/recorded-price';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {isWorkOfLine, listObjectsWithWork} from '#/ledger/prices/object-price-list';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {listWorkTypes, setWorkTypePrice} from '#/ledger/prices/work-types';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {appAlert} from '#/ui/dialogs/app-alert';

type CorrectedLine = PriceUpdate & Pick<PriceLine, 'object_work_id' | 'unit'>;

type Write = {
  deps: ServiceDeps;
  attempt: (write: () => void) => boolean;
  /** The default price was changed as well, and other objects still have the old one. */
  offerOthers: () => void;
};

/**
 * After one price of an object was changed: asks what becomes of the old one where it still stands. A slip
 * is mended there at once, and a price that was agreed anew leaves all that was before as it is.
 */
export function askAboutOldPrice(
  db: Database,
  line: CorrectedLine,
  {deps, attempt, offerOthers}: Write,
): void {
  const {object_work_id: id, work_type_id, name, unit, old_price, price} = line;
  const recorded = workAtOldPrice(db, [id], line);
  const isDefault = listWorkTypes(db).some(
    work => work.id === work_type_id && work.default_price === old_price,
  );
  // Many customers have prices of their own: those alone are no reason to ask about the default one.
  if (!recorded && !(isDefault && isWorkOfLine(db, id))) return;

  const correct = (withDefault: boolean) => () => {
    const isDone = attempt(() =>
      db.transaction(tx => {
        if (withDefault) setWorkTypePrice(tx, work_type_id, price, deps);
        correctRecordedPrice(tx, [id], line, deps);
      }),
    );
    const isOnOthers = () =>
      listObjectsWithWork(db, work_type_id).some(other => other.price === old_price);
    if (isDone && withDefault && isOnOthers()) offerOthers();
  };
  const places = [
    recorded &&
      `• записанная работа, ${qtyWithUnit(recorded.qty, unit)}: ${formatRub(recorded.amount)}, станет ${formatRub(recorded.corrected)}`,
    isDefault && '• прайс по умолчанию, с него начнётся следующий объект',
  ].filter(Boolean);
  const answers: (DialogButton | false | null)[] = [
    {text: 'Исправить и там', onPress: correct(isDefault)},
    recorded && isDefault && {text: 'Только записанную работу', onPress: correct(false)},
    {
      text: recorded ? 'Оставить: новая цена на будущее' : 'Оставить: цена этого объекта',
      style: 'cancel',
    },
  ];
  appAlert(
    `«${name}»: старая цена осталась`,
    [`${formatRub(old_price)} ${perUnit(unit)} ещё стоит здесь:`, ...places].join('\n'),
    answers.flatMap(answer => answer || []),
  );
}
