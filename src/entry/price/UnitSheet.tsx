/*
 * Bottom sheet for choosing the unit a work is counted in: it shows the current unit and passes
 * the chosen one to the caller, which does the saving and closing.
 */
import type {WorkUnit} from '#/domain';
import type {WorkType} from '#/ledger/prices/work-types';
import {BottomSheet} from '#/ui/kit/BottomSheet';
import {Muted} from '#/ui/kit/Text';
import {UnitChoice} from '#/widgets/prices/UnitChoice';

type UnitSheetProps = {
  work: WorkType;
  /**
   * Changing the unit converts no norms, so true adds a line asking the user to check their
   * numbers.
   */
  hasNorms: boolean;
  onChange: (unit: WorkUnit) => void;
  onClose: () => void;
};

export function UnitSheet({work, hasNorms, onChange, onClose}: UnitSheetProps) {
  const label = `Единица для «${work.name}»`;
  return (
    <BottomSheet name={label} onClose={onClose}>
      <UnitChoice label={label} value={work.unit} onChange={onChange} />
      {hasNorms && <Muted>Нормы расхода останутся с теми же числами - проверьте их после.</Muted>}
    </BottomSheet>
  );
}
