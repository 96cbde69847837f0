/*
 * Lists the deleted records and lets each be brought back. The rows come from a query on the
 * trash, each is drawn by DeletedRecord, and its button leads to askToRestore, which may put a
 * question before it writes anything.
 */
import {StyleSheet, Text, View} from 'react-native';
import {BrigadeRecordStatus} from '#/crews/records/BrigadeRecordStatus';
import {seedDeps} from '#/db/app-db';
import {formatRub} from '#/domain';
import type {TrashRow} from '#/ledger/trash/trash';
import {listTrash, TRASH_DAYS} from '#/ledger/trash/trash';
import {useWorkspaceQueue} from '#/server/queue/workspace-queue';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card, cardSlices} from '#/ui/kit/Card';
import {Icon} from '#/ui/kit/Icon';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {fading, Pressable} from '#/ui/kit/Pressable';
import {Muted} from '#/ui/kit/Text';
import {radius, spacing, TAP_MIN, type, usePalette} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {askToRestore} from './ask-to-restore';
import {trashSubtitle} from './trash-texts';

export function TrashScreen() {
  const db = useWorkspaceDb();
  const [rows] = useDbQuery(() => listTrash(db, seedDeps), [db]);
  const refresh = useScreenRefresh();

  // Passed on as the callback of a restore, so the counts are refreshed only once a record has
  // really come back.
  const {refreshQueueCounts} = useWorkspaceQueue();
  // The records go in as rows, cut into slices of one card, while the explanation and the empty
  // state are ordinary children.
  return (
    <LongScreen
      onRefresh={refresh}
      rows={cardSlices(
        rows.map(row => (
          <DeletedRecord
            key={row.id}
            row={row}
            onRestore={() => askToRestore(db, row.id, refreshQueueCounts)}
          />
        )),
      )}
    >
      <Muted>
        {`Удалённое хранится ${TRASH_DAYS} дней. «Вернуть» проводит запись заново: материал снова спишется или придёт, деньги - в учёт.`}
      </Muted>
      {rows.length === 0 && (
        <Card>
          <Muted>Корзина пуста.</Muted>
        </Card>
      )}
    </LongScreen>
  );
}

/**
 * An amount of null leaves the right side blank, but zero is still printed as a sum. The status
 * line appears only for a record that carries an acceptance, whose entity and id it is given.
 */
function DeletedRecord({row, onRestore}: {row: TrashRow; onRestore: () => void}) {
  const {ink} = usePalette();
  return (
    <>
      <View style={styles.row}>
        <View style={styles.record}>
          <ListItem
            title={row.label}
            subtitle={trashSubtitle(row)}
            right={row.amount === null ? null : formatRub(row.amount)}
          />
        </View>
        <Pressable
          role="button"
          aria-label={`Вернуть «${row.label}»`}
          onPress={onRestore}
          style={fading(styles.restore, 0.7)}
        >
          <Icon name="undo-2" size={20} color={ink} />
          <Text style={[type.chip, {color: ink}]}>Вернуть</Text>
        </Pressable>
      </View>
      {row.accepted && <BrigadeRecordStatus {...row.accepted} />}
    </>
  );
}

/**
 * The record takes the width that the button leaves, and its zero minimum lets a long label shrink
 * instead of pushing the button out. The button keeps at least TAP_MIN both ways.
 */
const styles = StyleSheet.create({
  row: {flexDirection: 'row', alignItems: 'center', gap: spacing.sm},
  record: {flex: 1, minWidth: 0},
  restore: {
    minWidth: TAP_MIN,
    minHeight: TAP_MIN,
    alignItems: 'center',
    justifyContent: 'center',
    gap: spacing.xs,
    borderRadius: radius.md,
  },
});
