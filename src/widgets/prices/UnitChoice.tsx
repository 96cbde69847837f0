/*
 * Lets the user pick one of the units from workUnits(), each being its own label; a null value
 * means none is chosen.
 */
import type {WorkUnit} from '#/domain';
import {workUnits} from '#/domain';
import {Choice} from '#/ui/kit/Choice';

type UnitChoiceProps = {
  label?: string;
  value: WorkUnit | null;
  onChange: (unit: WorkUnit) => void;
};

export function UnitChoice({label = 'Единица', value, onChange}: UnitChoiceProps) {
  const options = workUnits().map(unit => ({value: unit, label: unit}));
  return <Choice label={label} options={options} value={value} onChange={onChange} />;
}
