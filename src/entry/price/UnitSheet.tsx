import type {WorkUnit} from '#/domain';
import {workUnits} from '#/domain';
import type {WorkType} from '#/ledger/prices/work-types';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Choice} from '#/ui/kit/Choice';
import {Muted} from '#/ui/kit/Text';

type UnitSheetProps = {
  work: WorkType;
  hasNorms: boolean;
  onChange: (unit: WorkUnit) => void;
  onClose: () => void;
};

export function UnitSheet({work, hasNorms, onChange, onClose}: UnitSheetProps) {
  const label = `Единица для «${work.name}»`;
  return (
    <BottomSheet name={label} onClose={onClose}>
      <Choice
        label={label}
        options={workUnits().map(unit => ({value: unit, label: unit}))}
        value={work.unit}
        onChange={onChange}
      />
      {hasNorms && <Muted>Нормы расхода останутся с теми же числами - проверьте их после.</Muted>}
    </BottomSheet>
  );
}
