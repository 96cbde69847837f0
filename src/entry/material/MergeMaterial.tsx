/*
 * Lets the user fold the open material into another one that stands for the same thing. A menu row
 * opens the card, which reads the possible targets and, where the units stand in the way, a
 * purchase to be recounted. Choosing a target only asks; the merge runs after the confirmation,
 * through the save of the screen. The chosen material stays and the open one goes into it.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {seedDeps} from '#/db/app-db';
import {differInSize, priceDeviation, qtyWithUnit} from '#/domain';
import {byFrequency, materialFrequency} from '#/ledger/output/usage-frequency';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {Material} from '#/ledger/stock/materials';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import {mergeTargets, recountedPurchase} from './material-card';

const TEXTS = {
  placeholder: 'кабель 2,5, гофра 25…',
  first: 'Похожие и частые',
  all: 'Все материалы',
  empty: 'не с чем объединить',
  notFound: 'Не нашлось - проверьте название.',
};

/**
 * `kept` is the card to choose in the purchase, and `other` the one whose quantity has to be
 * recounted. Both units are named because they are the reason why the two can't be merged.
 */
const recountText = ({kept, other}: Record<'kept' | 'other', Material>) =>
  `«${other.name}» (${other.unit}) и «${kept.name}» (${kept.unit}) не объединятся. Если это один материал, выберите в закупке «${kept.name}» и пересчитайте количество: израсходованное пересчитается вместе с ней.`;

/** Under a brand's name nothing tells that it is the same material. */
const otherUnitsText = (unit: string, isAny: boolean) =>
  `${isAny ? `Здесь только материалы в «${unit}».` : `Объединять не с чем: другого такого материала в «${unit}» нет.`} Если тот же заведён в другой единице, выберите в его закупке нужную карточку и пересчитайте количество.`;

/**
 * `save` comes from the screen, so a merge is saved the same way as an edit or a deletion there.
 */
type MergeMaterialProps = {material: Material; save: (write: () => void) => void};

/** The way out for a material that was entered twice. */
export function MergeMaterial({material, save}: MergeMaterialProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <MenuGroup
        rows={[
          {
            icon: 'merge',
            title: 'Объединить с другим материалом',
            hint: 'Остатки, история и нормы - в выбранный',
            // The card is mounted only while open, so its query over all materials does not run
            // for those who never open it.
            onPress: () => setOpen(!isOpen),
          },
        ]}
      />
      {isOpen && <MergeCard material={material} save={save} />}
    </>
  );
}

function MergeCard({material, save}: MergeMaterialProps) {
  const db = useWorkspaceDb();
  const [{targets, recounted}] = useDbQuery(
    () => {
      // Sorted by frequency once, and both the targets and the recounted pair are sought in this
      // same order.
      const others = byFrequency(
        nameableMaterials(db),
        materialFrequency(db, null),
        other => other.id,
      );
      return {
        targets: mergeTargets(material, others),
        recounted: recountedPurchase(db, material, others),
      };
    },
    [db, material],
    {still: true},
  );
  const {id, name, unit, avg_price} = material;

  const ask = (keepId: string) => {
    // The id comes from the picker, whose items are built from these same targets, so the lookup
    // finds one.
    const kept = targets.find(target => target.id === keepId)!;
    const isOtherSize = differInSize(name, kept.name);
    // priceDeviation takes a list of prices to compare with, here just the one of the target, and
    // gives null when there is nothing to remark on.
    const isOtherPrice = priceDeviation(avg_price, [kept.avg_price]) !== null;
    // One doubt is enough for the warning: if both size and price differ, only the sizes are
    // named. It does not forbid the merge, it only opens the question.
    const doubt =
      isOtherSize || isOtherPrice
        ? `${isOtherSize ? 'Размеры' : 'Цены'} разные - скорее всего, это не один материал. `
        : '';
    // The direction matters, as the merge can't be undone: keepId is the chosen material and comes
    // first, id is the one on the screen, which disappears into it.
    askBeforeLoss(
      'Объединить?',
      `${doubt}«${name}» сольётся в «${kept.name}»: остатки по местам, средняя цена, приходы, списания и нормы. Отменить нельзя.`,
      'Объединить',
      () => save(() => mergeMaterials(db, keepId, id, seedDeps)),
    );
  };
  // The hint and the picker are independent. A recounted pair replaces the general text about
  // units, while the targets, if there are any, are offered below in either case.
  return (
    <Card>
      {recounted ? (
        <>
          <Muted>{recountText(recounted)}</Muted>
          <Button
            title="Открыть закупку"
            kind="secondary"
            onPress={() => router.push({pathname: '/purchase/new', params: {editId: recounted.id}})}
          />
        </>
      ) : (
        <Muted>{otherUnitsText(unit, targets.length > 0)}</Muted>
      )}
      {targets.length > 0 && (
        <>
          <Muted>{`Куда перенести «${name}» (остатки, история, нормы)`}</Muted>
          <ItemPicker
            label="Материал"
            texts={TEXTS}
            items={targets.map(target => ({
              id: target.id,
              name: `${target.name} · ${qtyWithUnit(target.stock_qty, target.unit)}`,
            }))}
            value={null}
            onChange={ask}
          />
        </>
      )}
    </Card>
  );
}
