/*
 * Renders the two stock write-off cards of the output form: one for lines that `writeoffs.norms`
 * supplies, one for extra lines that the user adds. Neither card keeps form state of its own. What
 * they show comes down through `writeoffs` and `entry`, and edits go back up through `change` as
 * functions from the old entry to a new one. Which norm line has its material picker open is held
 * by the parent as well, in `swapping`.
 */
import {router} from 'expo-router';
import {StyleSheet, Text, View} from 'react-native';
import {qtyWithUnit} from '#/domain';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Pressable} from '#/ui/kit/Pressable';
import {Muted, Title} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {AppSwitch} from '#/ui/kit/Toggle';
import {readQty} from '#/ui/numbers/typed-numbers';
import {fontOf, fs, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {MaterialLine} from '#/widgets/materials/MaterialLine';
import {MaterialPicker} from '#/widgets/materials/MaterialPicker';
import type {NewMaterial} from '#/widgets/materials/useNewMaterial';
import type {OutputEntry} from './output-state';
import {withNewExtra, withSwap, withTypedWriteoff} from './output-state';
import type {OutputWriteoffs} from './useOutputWriteoffs';
import {toolPriceText} from './writeoff-stock';

type WriteoffSectionProps = {
  objectId: string;
  writeoffs: OutputWriteoffs;
  /**
   * An edit is given the entry to build on, so the handlers below spread `old` and replace just
   * their own fields. Writing a whole entry captured at render time would drop whatever had
   * changed since.
   */
  change: (edit: (old: OutputEntry) => OutputEntry) => void;
  /**
   * Called with null for the picker of a norm line and with the line's `key` for an extra line,
   * which tells the two kinds of caller apart.
   */
  missingOn: NewMaterial['missingOn'];
};

/** The material that goes off the stock with the work, by the consumption norms or as the record had it. */
export function NormWriteoffs({
  objectId,
  writeoffs,
  change,
  missingOn,
  swapping,
  setSwapping,
}: WriteoffSectionProps & {
  /** The line for which another material is being chosen. */
  swapping: string | null;
  /**
   * One id is held for the whole card, so at most one picker is open. Null closes it, and the
   * row's link sends null when its own picker is already open.
   */
  setSwapping: (id: string | null) => void;
}) {
  const materials = [...writeoffs.materials.values()];
  // Without lines there is no card at all. This also keeps the check below off an empty array, for
  // which `every` would be true.
  if (writeoffs.norms.length === 0) return null;
  // A single line without `normId` is enough for the general title: with two lines from norms and
  // one without, the card says «Списание материала».
  const isByNorms = writeoffs.norms.every(line => line.normId);
  return (
    <Card>
      <Title>{isByNorms ? 'Списание по нормам' : 'Списание материала'}</Title>
      <Muted>
        Выключите строку, если не списывать (материал не ваш или заменили); количество можно
        поправить.
      </Muted>
      {writeoffs.norms.map(line => (
        <View key={line.id} style={styles.norm}>
          <NormRow
            line={line}
            isSwapping={swapping === line.id}
            onSwitch={off => change(old => ({...old, woOff: {...old.woOff, [line.id]: off}}))}
            onQty={text => change(old => withTypedWriteoff(old, line.id, text))}
            onSwap={() => setSwapping(swapping === line.id ? null : line.id)}
            onTake={id => change(old => withSwap(old, line, writeoffs.materials.get(id)!))}
          />
          {swapping === line.id && (
            <MaterialPicker
              label="Списать вместо этого"
              said={line.name}
              materials={materials}
              objectId={objectId}
              value={line.material_id}
              missing={missingOn(null)}
              onChange={id => {
                // The picker is fed the values of this same map, so the id it gives back is
                // expected to be a key here. The `!` checks nothing at run time: an id from any
                // other list would hand undefined to `withSwap`.
                change(old => withSwap(old, line, writeoffs.materials.get(id)!));
                // The swap alone does not close the picker, because `swapping` would still equal
                // this line's id.
                setSwapping(null);
              }}
            />
          )}
        </View>
      ))}
    </Card>
  );
}

type NormRowProps = {
  /**
   * Derived from what the hook returns, so a field added to a norm line there is available here
   * without a second declaration.
   */
  line: OutputWriteoffs['norms'][number];
  isSwapping: boolean;
  /**
   * True means that the line is left out, the reverse of the switch value. Both the switch and the
   * row press therefore negate before they call it.
   */
  onSwitch: (off: boolean) => void;
  onQty: (text: string) => void;
  onSwap: () => void;
  /**
   * Gets the id of the `lying` material that the row offers. The parent treats it as the same swap
   * as a choice in the picker.
   */
  onTake: (id: string) => void;
};

/**
 * The head is layered: a pressable fills it, and the switch and title are drawn over it. A tap on
 * the switch is handled by the switch, a tap elsewhere by the pressable, and both end in
 * `onSwitch` with the opposite of the present state.
 */
function NormRow({line, isSwapping, onSwitch, onQty, onSwap, onTake}: NormRowProps) {
  const palette = usePalette();
  const {id, name, material, material_id, source, text, off, lying, normId} = line;
  // `id` stays that of the original line after a swap, while `material_id` names what is written
  // off now. A line «Кабель» swapped for «Провод» reads «Провод (вместо «Кабель»)». Where no
  // material was found, the line's own name is shown.
  const title = material && material_id !== id ? `${material.name} (вместо «${name}»)` : name;
  // A line without a material counts as not consumable, so it gets the strong style and no
  // «расходка» prefix.
  const isConsumable = material?.is_consumable ?? false;
  return (
    <>
      <View style={styles.head}>
        {/* The whole line acts for the switch; keyboards and screen readers find the switch alone. */}
        <Pressable
          accessible={false}
          focusable={false}
          tabIndex={-1}
          onPress={() => onSwitch(!off)}
          style={StyleSheet.absoluteFill}
        />
        <AppSwitch
          value={!off}
          onValueChange={on => onSwitch(!on)}
          accessibilityLabel={`Списать: ${title}`}
        />
        <Text
          style={[
            type.body,
            styles.title,
            isConsumable
              ? {color: palette.inkMuted}
              : [fontOf(type.bodyStrong), {color: palette.ink}],
          ]}
        >
          {isConsumable ? `расходка · ${title}` : title}
        </Text>
      </View>
      <Muted>{source}</Muted>
      {lying && <TextLink title={`списать «${lying.name}»`} onPress={() => onTake(lying.id)} />}
      {off && normId && (
        <TextLink
          title="убрать из нормы…"
          onPress={() => router.push({pathname: '/settings/norm', params: {id: normId}})}
        />
      )}
      <View style={styles.line}>
        <View style={styles.grows}>
          <TextLink
            title={isSwapping ? 'скрыть' : 'другой материал…'}
            expanded={isSwapping}
            onPress={onSwap}
          />
        </View>
        <View style={{width: fs(100)}}>
          <Field
            label={material?.unit ?? ''}
            name={`Количество: ${title}`}
            value={text}
            onChangeText={onQty}
            parse={typed => readQty(typed).value}
          />
        </View>
      </View>
    </>
  );
}

/** Material that no norm knows of. */
export function ExtraWriteoffs({
  objectId,
  entry,
  writeoffs,
  change,
  missingOn,
}: WriteoffSectionProps & {entry: OutputEntry}) {
  const db = useWorkspaceDb();
  const materials = [...writeoffs.materials.values()];
  // Built from `writeoffs.lines` rather than from `entry.extraWo`, which holds the extra lines
  // alone.
  const taken = new Set(writeoffs.lines.map(line => line.material_id));
  // Narrows an edit to `extraWo` and carries the rest of the entry over. When a line is changed
  // through it below, that line loses its `qtyFor` unless the change brings a new one, while the
  // other lines get theirs back untouched.
  const changeLines = (edit: (old: OutputEntry['extraWo']) => OutputEntry['extraWo']) =>
    change(old => ({...old, extraWo: edit(old.extraWo)}));
  return (
    <Card>
      <Title>Ещё списать</Title>
      {entry.extraWo.map(({key, ...line}) => (
        <MaterialLine
          key={key}
          line={line}
          materials={materials}
          objectId={objectId}
          stockOf={material => toolPriceText(db, material, objectId)}
          taken={taken}
          missing={missingOn(key)}
          onChange={changed =>
            changeLines(lines =>
              lines.map(({qtyFor, ...other}) =>
                other.key === key ? {...other, ...changed} : {...other, qtyFor},
              ),
            )
          }
          remove={{
            label: 'Убрать строку',
            // Removes by `key`, not by position or material, so another line with the same
            // material stays.
            onPress: () => changeLines(lines => lines.filter(other => other.key !== key)),
          }}
        />
      ))}
      {writeoffs.putIn.map(({id, name, unit, qty}) => (
        <TextLink
          key={id}
          title={`списать «${name}», ${qtyWithUnit(qty, unit)}`}
          onPress={() => changeLines(lines => withNewExtra(lines, {material_id: id, qty}))}
        />
      ))}
      <Button
        title="Списать материал"
        icon="plus"
        kind="secondary"
        onPress={() => changeLines(withNewExtra)}
      />
      <Muted>
        Нет нужного материала или ошибка на складе - поправьте, форма останется как есть:
      </Muted>
    </Card>
  );
}

/**
 * `title` lets touches through because it lies over the pressable that fills the head. Without
 * `pointerEvents: 'none'` a tap on the text would stop at the text and not turn the switch.
 */
const styles = StyleSheet.create({
  norm: {gap: spacing.xs},
  head: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: TAP_MIN},
  title: {flex: 1, pointerEvents: 'none'},
  line: {flexDirection: 'row', alignItems: 'flex-end', gap: spacing.sm},
  grows: {flex: 1, paddingBottom: spacing.sm},
});
