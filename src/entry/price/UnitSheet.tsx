import type {WorkUnit} from '#/domain';
import {workUnits} from '#/domain';
import type {WorkType} from '#/ledger/prices/work-types';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Choice} from '#/ui/kit/Choice';

type UnitSheetProps = {work: WorkType; onChange: (unit: WorkUnit) => void; onClose: () => void};

export function UnitSheet({work, onChange, onClose}: UnitSheetProps) {
  const label = `Единица для «${work.name}»`;
  return (
    <BottomSheet name={label} onClose={onClose}>
      <Choice
        label={label}
        options={workUnits().map(unit => ({value: unit, label: unit}))}
        value={work.unit}
        onChange={onChange}
      />
    </BottomSheet>
  );
}
