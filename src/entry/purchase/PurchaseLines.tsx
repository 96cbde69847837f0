/*
 * Draws the editable lines of a purchase form, one card to a line, with tiles below for a further
 * line and a new material. It holds no lines itself: they come in as `lines`, and an edit goes
 * back through `onChange` as a function from the old lines to the new ones. A line is addressed by
 * its `key`, not by its position, so the number in a title may shift while edits still reach the
 * right line.
 */
import {useCallback} from 'react';
import type {Material} from '#/ledger/stock/materials';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {changedLine} from '#/ui/kit/line-key';
import {Title} from '#/ui/kit/Text';
import {readAmount} from '#/ui/numbers/typed-numbers';
import {useNewMaterial} from '#/widgets/materials/useNewMaterial';
import {MaterialLine} from '#/widgets/materials/MaterialLine';
import type {PurchaseEntryLine} from './purchase-form';
import {withMaterial, withNewLine} from './purchase-form';

type Lines = readonly PurchaseEntryLine[];

type PurchaseLinesProps = {
  lines: Lines;
  materials: readonly Material[];
  /** What a customer brings has none. */
  havePrices: boolean;
  /** The same function on each drawing. */
  onChange: (edit: (old: Lines) => Lines) => void;
};

/** What was bought, and the ways to a further line and to a new material. */
export function PurchaseLines({lines, materials, havePrices, onChange}: PurchaseLinesProps) {
  // The callback stays the same function as long as `onChange` does, so the hook isn't handed a
  // new one on each drawing.
  const newMaterial = useNewMaterial(
    useCallback(
      (id: string, line: number | null) => onChange(old => withMaterial(old, id, line)),
      [onChange],
    ),
  );
  // The edit is applied to the lines as they are when it runs, not to those of this drawing, so
  // two quick changes don't overwrite each other.
  const changeLine = (key: number, changed: Partial<PurchaseEntryLine>) =>
    onChange(old => changedLine(old, key, changed));
  // Offered while there are at least two lines, so the form isn't emptied by hand. With the second
  // of three removed, the third is titled «Позиция 2» and keeps its key.
  const removeLine = (key: number) => ({
    label: 'Убрать позицию',
    onPress: () => onChange(old => old.filter(line => line.key !== key)),
  });
  return (
    <>
      {lines.map(({key, ...line}, index) => (
        <Card key={key}>
          <MaterialLine
            head={<Title>{`Позиция ${index + 1}`}</Title>}
            line={line}
            materials={materials}
            objectId={null}
            onChange={changed => changeLine(key, changed)}
            missing={newMaterial.missingOn(key)}
            remove={lines.length > 1 ? removeLine(key) : undefined}
          >
            {havePrices && (
              <Field
                label="Цена за единицу, ₽"
                value={line.price}
                onChangeText={price => changeLine(key, {price})}
                parse={text => readAmount(text).value}
              />
            )}
          </MaterialLine>
        </Card>
      ))}
      <ActionTiles
        tiles={[
          {icon: 'plus', label: 'Ещё позиция', onPress: () => onChange(withNewLine)},
          {icon: 'package-plus', label: 'Новый материал', onPress: newMaterial.make},
        ]}
      />
    </>
  );
}
