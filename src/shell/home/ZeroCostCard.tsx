/*
 * Lists the materials written off at zero cost and, after a confirmation, has their write-offs
 * costed anew. The groups come from the caller; the dialog is worded from them, and only their
 * material ids go on to `recostZeroWriteoffs`.
 */
import {seedDeps} from '#/db/app-db';
import {formatRub, qtyWithUnit, sumKopecks, timesPrice} from '#/domain';
import type {ZeroCostGroup} from '#/ledger/money/home-money';
import {recostZeroWriteoffs} from '#/ledger/money/home-money';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';

/** Offers to give write-offs that were booked before their material had a price the cost they lack. */
export function ZeroCostCard({groups}: {groups: readonly ZeroCostGroup[]}) {
  const db = useWorkspaceDb();
  const recost = () => {
    const materials = groups.map(group => group.material_id);
    attempt(() => recostZeroWriteoffs(db, materials, seedDeps));
  };
  // Nothing is written before the user confirms, since the change raises the cost and lowers the
  // margin of objects already worked on.
  const ask = () => {
    const lines = groups.map(
      ({name, ownQty, unit, avg}) => `${name}: ${qtyWithUnit(ownQty, unit)}${timesPrice(avg)}`,
    );
    // Totals are added in kopecks and formatted once: 920_00 and 80_00 make 1000 roubles.
    const total = formatRub(sumKopecks(groups.map(group => group.total)));
    appAlert(
      'Пересчитать себестоимость?',
      `${lines.join('\n')}\n\nСебестоимость вырастет на ${total}, маржа объектов уменьшится. Отправленные отчёты не меняются.`,
      [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Пересчитать', onPress: recost},
      ],
    );
  };
  return (
    <Card>
      <Body bold>{`Списано по 0 ₽: ${groups.map(group => group.name).join(', ')}`}</Body>
      <Muted>
        Материал списали раньше, чем завели приход, - цены не было. Теперь она есть: себестоимость
        можно пересчитать по средней.
      </Muted>
      <Button title="Пересчитать" kind="secondary" onPress={ask} />
    </Card>
  );
}
