import {memo} from 'react';
import {StyleSheet, View} from 'react-native';
import type {Money} from '#/domain';
import {parseQty, pricePerUnit} from '#/domain';
import {PROPOSED_MARK} from '#/team/proposals/proposal';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {TextLink} from '#/ui/kit/TextLink';
import {spacing} from '#/ui/theme';
import type {OpenWorks} from './output-state';
import type {WorkRow} from './output-works';

export type ChangeWorks = (edit: (old: OpenWorks) => OpenWorks) => void;

type WorkVolumeProps = {
  work: WorkRow;
  price: Money;
  /** What the price list asks where that is another price, and may be taken. */
  listed: Money | null;
  /** As typed. */
  volume: string;
  /** By a crew member, to the object's owner. */
  isProposed: boolean;
  /** The user has just picked the work, to type its volume at once. */
  isPicked: boolean;
  changeWorks: ChangeWorks;
  takeListed: (lineId: string) => void;
};

/** One of many: a keystroke in one must not draw the others. */
export const WorkVolume = memo(function WorkVolume({
  work,
  price,
  listed,
  volume,
  isProposed,
  isPicked,
  changeWorks,
  takeListed,
}: WorkVolumeProps) {
  const {object_work_id: id, name, unit} = work;
  return (
    <View style={styles.work}>
      <Body bold>{name}</Body>
      <Muted>{priceLine(work, price, isProposed)}</Muted>
      {listed !== null && (
        <TextLink
          title={`В прайсе объекта ${pricePerUnit({price: listed, unit})} - взять эту цену`}
          onPress={() => takeListed(id)}
        />
      )}
      <Field
        label={`Объём, ${unit} - можно «12+8+15»`}
        value={volume}
        onChangeText={text => changeWorks(old => ({...old, qty: {...old.qty, [id]: text}}))}
        placeholder="0"
        parse={parseQty}
        autoFocus={isPicked}
        calc
      />
    </View>
  );
});

function priceLine(work: WorkRow, price: Money, isProposed: boolean): string {
  const priced = pricePerUnit({price, unit: work.unit});
  if (!isProposed) return priced + remark(work);
  return `${priced} · ${PROPOSED_MARK}: заказчик добавит в прайс или откажет`;
}

function remark({pending, removed}: WorkRow): string {
  if (pending) return ' · добавится в прайс объекта при сохранении';
  return removed ? ' · убрана из прайса объекта' : '';
}

const styles = StyleSheet.create({
  work: {gap: spacing.xs, paddingVertical: spacing.xs},
});
