/*
 * Tells a crew member how his money on the object stands and shows him notices of material and
 * payouts, with a button to the material given by the customer. All of it comes ready in `member`;
 * the database is used here only to mark a notice as read. Handovers are all shown, payouts a few
 * at a time.
 */
import {router} from 'expo-router';
import {StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import {formatRub} from '#/domain';
import {dismissHandoverNotice, dismissPayoutNotice} from '#/team/member/notices';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Body, Muted} from '#/ui/kit/Text';
import {fs, spacing} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {MemberSide} from './crew-data';

/** A year of unread ones would push all else off the screen; the money itself stands in the feed. */
const PAYOUTS_SHOWN = 3;

type MemberBlocksProps = {objectId: string; member: MemberSide | null};

/** On a crew member's phone: what he has coming, and what the object's owner lets him know. */
export function MemberBlocks({objectId, member}: MemberBlocksProps) {
  const db = useWorkspaceDb();
  // `readCrewData` fills `member` only for an object of a crew, so on the user's own object
  // nothing is drawn. The return has to stay below the hook.
  if (!member) return null;
  // The sums are drawn only above zero. `readCrewData` puts 0 for one that it couldn't read, so
  // that line is missing as well.
  const {refusal, waiting, toReport, unbilled, refused, handovers, payouts} = member;
  // Supplies the time of reading to whichever write it is given, and runs it inside `attempt`, so
  // an error in the write goes there. A handover is marked by its id and kind, a payout by its id
  // alone.
  const dismiss = (write: (seenAt: string) => void) => attempt(() => write(seedDeps.now()));
  // With 5 payouts the first 3 are shown and the line below tells of 2 more; once one is dismissed
  // and the data is read again, the fourth moves up.
  return (
    <>
      {waiting > 0 && <Muted>{`ожидает приёмки заказчиком: ${formatRub(waiting)}`}</Muted>}
      {toReport > 0 && <Muted>{`принято, ждёт вашего отчёта: ${formatRub(toReport)}`}</Muted>}
      {unbilled > 0 && <Muted>{`принято без отчёта: ${formatRub(unbilled)}`}</Muted>}
      {refused > 0 && (
        <Muted>
          {`отклонено заказчиком: ${formatRub(refused)} - в выручке${refusal ? '' : ', пока не поправите или не удалите'}`}
        </Muted>
      )}
      {handovers.map(({id, kind, text}) => (
        <Notice
          key={id}
          text={text}
          onRead={() => dismiss(seenAt => dismissHandoverNotice(db, id, kind, seenAt))}
        />
      ))}

      <Button
        title="Материал от заказчика"
        kind="secondary"
        onPress={() => router.push({pathname: '/object/[id]/given', params: {id: objectId}})}
      />
      {payouts.slice(0, PAYOUTS_SHOWN).map(({id, text}) => (
        <Notice
          key={id}
          text={text}
          onRead={() => dismiss(seenAt => dismissPayoutNotice(db, id, seenAt))}
        />
      ))}
      {payouts.length > PAYOUTS_SHOWN && (
        <Muted>
          {`ещё выплат: ${payouts.length - PAYOUTS_SHOWN} - появятся, когда закроете эти`}
        </Muted>
      )}
    </>
  );
}

/** Where less than this is left beside the button, the button takes a line of its own. */
const NOTICE_WIDTH = 170;

function Notice({text, onRead}: {text: string; onRead: () => void}) {
  return (
    <View style={styles.notice}>
      <View style={[styles.text, {minWidth: fs(NOTICE_WIDTH)}]}>
        <Body>{text}</Body>
      </View>
      <Button title="Понятно" kind="secondary" onPress={onRead} />
    </View>
  );
}

/**
 * `flexWrap` lets the button drop to the next line when the text's minimum width doesn't fit
 * beside it; `flex: 1` gives the text the rest of the line.
 */
const styles = StyleSheet.create({
  notice: {flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm},
  text: {flex: 1},
});
