/*
 * Draws one material line of a record: picker, stock note, quantity and what the caller adds
 * beneath. The values belong to the caller; picking and typing each report a patch with one key,
 * so the patch for another material doesn't touch the quantity already typed.
 */
import type {ReactNode} from 'react';
import {StyleSheet, View} from 'react-native';
import {parseQty} from '#/domain';
import type {Material} from '#/ledger/stock/materials';
import {Field} from '#/ui/kit/Field';
import {SquareButton} from '#/ui/kit/SquareButton';
import {Muted} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import type {MissingName} from './ItemPicker';
import {MaterialPicker} from './MaterialPicker';

/** A material and how much of it, as typed. */
interface TypedMaterial {
  /**
   * Null until one is picked; the quantity label then has no unit.
   */
  material_id: string | null;
  qty: string;
}

type MaterialLineProps = {
  line: TypedMaterial;
  onChange: (changed: Partial<TypedMaterial>) => void;
  materials: readonly Material[];
  /** The object of the record, null for the warehouse. */
  objectId: string | null;
  /** Stands over the line, beside its bin. */
  head?: ReactNode;
  /** Tells what there is of the material. */
  stockOf?: (material: Material) => string | null;
  missing?: MissingName;
  /**
   * Ids the record already has. The picker puts them after the others, except the one this line
   * holds.
   */
  taken?: ReadonlySet<string>;
  remove?: {label: string; onPress: () => void};
  /** What else the line asks for, such as its price. */
  children?: ReactNode;
};

export function MaterialLine({
  line,
  onChange,
  materials,
  objectId,
  head,
  stockOf,
  missing,
  taken,
  remove,
  children,
}: MaterialLineProps) {
  // Undefined also when the id is not among `materials`; the stock note is then left out.
  const material = materials.find(({id}) => id === line.material_id);
  const stock = material && stockOf?.(material);
  // Placed once: beside `head` where there is one, otherwise beside the quantity.
  const bin = remove && <SquareButton icon="trash-2" {...remove} />;
  return (
    <>
      {head && (
        <View style={styles.head}>
          <View style={styles.grows}>{head}</View>
          {bin}
        </View>
      )}
      <MaterialPicker
        materials={materials}
        value={line.material_id}
        onChange={material_id => onChange({material_id})}
        objectId={objectId}
        missing={missing}
        taken={taken}
      />
      {stock && <Muted>{stock}</Muted>}
      <View style={styles.qty}>
        <View style={styles.grows}>
          <Field
            label={qtyLabel(material)}
            value={line.qty}
            onChangeText={qty => onChange({qty})}
            parse={parseQty}
            calc
          />
        </View>
        {!head && bin}
      </View>
      {children}
    </>
  );
}

/**
 * A material counted in «м» gives «Количество, м»; none gives just «Количество».
 */
export function qtyLabel(material: Pick<Material, 'unit'> | undefined): string {
  return material ? `Количество, ${material.unit}` : 'Количество';
}

const styles = StyleSheet.create({
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  qty: {flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm},
  grows: {flex: 1},
});
