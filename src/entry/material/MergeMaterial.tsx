import {useState} from 'react';
import {mergeMaterials} from '#/assistant/audit/merge-materials';
import {seedDeps} from '#/db/app-db';
import {qtyWithUnit} from '#/domain';
import {byFrequency, materialFrequency} from '#/ledger/output/usage-frequency';
import {nameableMaterials} from '#/ledger/stock/cards-by-name';
import type {Material} from '#/ledger/stock/materials';
import {appAlert} from '#/ui/dialogs/app-alert';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Card} from '#/ui/kit/Card';
import {MenuGroup} from '#/ui/kit/MenuGroup';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {ItemPicker} from '#/widgets/materials/ItemPicker';
import {countedOtherwise, mergeTargets} from './material-card';

const TEXTS = {
  placeholder: 'кабель 2,5, гофра 25…',
  first: 'Похожие и частые',
  all: 'Все материалы',
  empty: 'не с чем объединить',
  notFound: 'Не нашлось - проверьте название.',
};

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
  const [{targets, otherwise}] = useDbQuery(
    () => {
      const others = byFrequency(nameableMaterials(db), materialFrequency(db), other => other.id);
      return {
        targets: mergeTargets(material, others),
        otherwise: countedOtherwise(material, others),
      };
    },
    [db, material],
    {still: true},
  );
  const {id, name, unit} = material;

  const ask = (keepId: string) => {
    const kept = targets.find(target => target.id === keepId)!;
    appAlert(
      'Объединить?',
      `«${name}» сольётся в «${kept.name}»: остатки по местам, средняя цена, приходы, списания и нормы. Отменить нельзя.`,
      [
        {text: 'Отмена', style: 'cancel'},
        {
          text: 'Объединить',
          style: 'destructive',
          onPress: () => save(() => mergeMaterials(db, keepId, id, seedDeps)),
        },
      ],
    );
  };
  return (
    <Card>
      {otherwise && (
        <Muted>
          {`«${otherwise.name}» считается в «${otherwise.unit}», а не в «${unit}», и не объединится. Откройте записи в движениях выше, выберите в них «${otherwise.name}» и пересчитайте количество.`}
        </Muted>
      )}
      {targets.length > 0 ? (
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
      ) : (
        !otherwise && (
          <Muted>{`Объединять не с чем: другого такого материала в «${unit}» нет.`}</Muted>
        )
      )}
    </Card>
  );
}
