/*
 * Draws one told material of a dictated day as a card to be switched on, matched with the stock
 * and given a quantity. It keeps no state of its own: each edit goes up through `onChange` with
 * the line's key, and comes back as a changed `line`. The picker, the quantity, the warnings and
 * the source are drawn only while the line is included.
 */
import {memo} from 'react';
import {parseQty} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {Button} from '#/ui/kit/Button';
import {Field} from '#/ui/kit/Field';
import {Muted, Warning} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {WarnCard} from '#/ui/kit/WarnCard';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import type {NewMaterial} from '#/widgets/materials/useNewMaterial';
import type {ChangeLine, VoiceWriteoffLine} from './draft';

type WriteoffCardProps = {
  line: VoiceWriteoffLine;
  materials: readonly Material[];
  objectId: string;
  issue?: string;
  /** Where the quantity would come from. */
  source?: string;
  /** For what the customer may have brought. */
  onBrought: ((line: VoiceWriteoffLine) => void) | null;
  onChange: ChangeLine<VoiceWriteoffLine>;
  missingOn: NewMaterial['missingOn'];
};

export const WriteoffCard = memo(function WriteoffCard({
  line,
  materials,
  objectId,
  issue,
  source,
  onBrought,
  onChange,
  missingOn,
}: WriteoffCardProps) {
  const material = materials.find(({id}) => id === line.material_id);
  // The unit of the matched material wins over the spoken one. A line told in «мешок» and matched
  // with a material in «кг» is labelled «кг», and typing a quantity stores that unit with the
  // figure, so that both speak of the same measure.
  const counted = material?.unit ?? line.unit;
  const unit = material && unitDoubt(line.unit, material.unit);
  const ifOwn =
    line.isLacking && !line.include && 'столько на складе нет - включите, если материал ваш';
  // An included line without a material stops the booking: `writeoffLine` throws for it.
  return (
    <WarnCard when={line.include && !material}>
      <Toggle
        // A norm's line may take what lies on the object in place of its own material.
        label={(line.normOf && material?.name) || line.said}
        hint={[line.reason, ifOwn].filter(Boolean).join(', ')}
        bold
        value={line.include}
        onChange={include => onChange(line.key, {include})}
      />
      {line.include && (
        <>
          <MaterialPicker
            materials={materials}
            objectId={objectId}
            value={material?.id}
            said={line.said}
            missing={missingOn(line.key)}
            onChange={material_id => onChange(line.key, {material_id})}
          />
          <Warning text={unit} />
          <Field
            label={`Количество, ${counted}`}
            value={line.qty}
            onChangeText={qty => onChange(line.key, {qty, unit: counted})}
            parse={parseQty}
            calc
          />
          <Warning text={issue} />
          {onBrought && (
            <Button title="Привёз заказчик" kind="secondary" onPress={() => onBrought(line)} />
          )}
          {source ? <Muted>{source}</Muted> : null}
        </>
      )}
    </WarnCard>
  );
});
