/*
 * Draws one object as a pressable card: who it is for, what is owed, how much of the due sum has
 * come in, and the margin. The finance figures arrive ready with the object; this code derives the
 * due sum from them and uses it for the debt caption, the bar and the footer, so the three agree.
 * Crew marks are added on top when the caller passes them.
 */
import {router} from 'expo-router';
import {memo} from 'react';
import {StyleSheet, Text, View} from 'react-native';
import type {BilledObjectFinance} from '#/domain';
import {formatRub, missingWork, sentTotal, wholeDue} from '#/domain';
import type {MemberBrigadeMark} from '#/ledger/crews/links';
import {OBJECT_STATUS_LABEL} from '#/ledger/labels';
import type {BuildingObject} from '#/ledger/objects/objects';
import {Card} from '#/ui/kit/Card';
import {MoneyText} from '#/ui/kit/Money';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {ShareBar} from '#/ui/kit/ShareBar';
import {Muted, StatusBadge} from '#/ui/kit/Text';
import {debtView, share} from '#/ui/numbers/money-text';
import {fontOf, fs, spacing, type, usePalette} from '#/ui/theme';
import {MemberBrigadeChip} from '#/widgets/crews/member-marks';
import {ObjectAvatar} from '#/widgets/crews/ObjectAvatar';
import {TeamBadge} from '#/widgets/crews/owner-badges';
import {debtCaption} from './object-totals';

type ObjectRowProps = {
  object: BuildingObject & {finance: BilledObjectFinance};
  showStatus: boolean;
  /**
   * Switches the avatar's team look by itself, but the team badge also needs hasCrews.
   */
  teamAvailable: boolean;
  /** Whether crews work on it. */
  hasCrews: boolean;
  /**
   * When present, it adds the brigade chip and removes the missing-work note from the footer.
   */
  mark?: MemberBrigadeMark;
};

/** An object and where its customer stands with his payments. */
export const ObjectRow = memo(function ObjectRow({
  object: {id, name, status, customer_name, address, finance},
  showStatus,
  teamAvailable,
  hasCrews,
  mark,
}: ObjectRowProps) {
  // The row is wrapped in memo, which compares props by identity: a parent has to pass a new
  // object when figures change, and the same one when they have not, or the saving is lost.
  const palette = usePalette();
  // Supplies both the text and a tone. Every tone but 'neutral' is used directly as a palette key,
  // so a new tone needs a colour of that name.
  const debt = debtView(finance.debt, formatRub);
  const {received, unbilled: work, addedByBills: added} = finance;
  // Built from the sent bills, the work not yet billed, what the bills added and what was
  // received. It is the whole against which payments are measured, not the remaining debt, which
  // comes separately from finance.debt.
  const due = wholeDue({sent: sentTotal(finance.billedParts), work, added, received});
  // An empty customer name falls through to the address. If both are empty the line is left out by
  // an explicit null, since React Native does not accept a bare string inside a View.
  const customer = customer_name || address;
  return (
    <Pressable
      role="button"
      onPress={() => router.push({pathname: '/object/[id]', params: {id}})}
      style={fading(styles.row, 0.7)}
    >
      <Card>
        <View style={styles.head}>
          <View style={styles.object}>
            <ObjectAvatar name={name} objectId={id} square team={teamAvailable} mark={mark} />
            <View style={styles.names}>
              <Text style={[fontOf(type.heading), {fontSize: fs(16), color: palette.ink}]}>
                {name}
              </Text>
              {customer ? (
                <Text numberOfLines={1} style={[type.small, {color: palette.inkMuted}]}>
                  {customer}
                </Text>
              ) : null}
              {showStatus && <StatusBadge status={status} label={OBJECT_STATUS_LABEL[status]} />}
              {teamAvailable && hasCrews && <TeamBadge />}
              {mark && <MemberBrigadeChip mark={mark} />}
            </View>
          </View>
          <View style={styles.debt}>
            <MoneyText
              text={debt.text}
              style={type.bodyStrong}
              color={debt.tone === 'neutral' ? palette.ink : palette[debt.tone]}
            />
            <Muted>{debtCaption({debt: finance.debt, due, received})}</Muted>
          </View>
        </View>
        <ShareBar share={share(received, due)} color={palette.plus} />
        <View style={styles.foot}>
          <Muted>
            {`получено ${formatRub(received)} из ${formatRub(due)}${mark ? '' : missingWork(finance)}`}
          </Muted>
          <Muted>{`маржа ${formatRub(finance.margin)}`}</Muted>
        </View>
      </Card>
    </Pressable>
  );
});

/**
 * The automatic left margin on the debt keeps it at the right edge even after it has wrapped below
 * the name. The foot wraps too, so long sums move the margin to a second line instead of being
 * cut.
 */
const styles = StyleSheet.create({
  row: {marginBottom: spacing.md},
  // The figures move below a name that needs the whole line: flats of one house differ at its end.
  head: {flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: 12},
  object: {flexDirection: 'row', flexGrow: 1, flexShrink: 1, alignItems: 'center', gap: 12},
  names: {flexShrink: 1},
  debt: {alignItems: 'flex-end', marginLeft: 'auto'},
  foot: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'space-between',
    columnGap: spacing.sm,
  },
});
