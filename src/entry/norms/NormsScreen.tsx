/*
 * Lists the stored norms, one card per kind of work, with a row for each of its materials and a
 * last row that adds one more. The rows come from a query on the workspace database and are
 * grouped by work id. Each tap pushes the same settings route, and the params alone decide what
 * opens there: a norm id edits, a work id starts a norm for that work, and no params start a blank
 * one.
 */
import {router} from 'expo-router';
import {StyleSheet} from 'react-native';
import {groupBy} from '#/domain';
import {listNorms} from '#/ledger/prices/norms';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {ListItem} from '#/ui/kit/ListItem';
import {LongScreen} from '#/ui/kit/LongScreen';
import {Muted, Title} from '#/ui/kit/Text';
import {spacing} from '#/ui/theme';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {NormParams} from './norm-form';
import {normText} from './norm-form';

const openNorm = (params: NormParams = {}) => router.push({pathname: '/settings/norm', params});

export function NormsScreen() {
  const db = useWorkspaceDb();
  const [norms] = useDbQuery(() => listNorms(db), [db]);
  const refresh = useScreenRefresh();
  // Groups are made from existing norms, so each holds at least one and own[0] can name the card.
  // A work without norms gets no card.
  const byWork = [...groupBy(norms, norm => norm.work_type_id)];
  return (
    <>
      <LongScreen
        bottom="stackFab"
        onRefresh={refresh}
        rows={byWork.map(([workId, own]) => (
          <Card key={workId} style={styles.work}>
            <Title>{own[0].work_name}</Title>
            {own.map(norm => (
              <ListItem
                key={norm.id}
                title={norm.material_name}
                right={normText(norm)}
                onPress={() => openNorm({id: norm.id})}
              />
            ))}
            <ListItem title="+ материал к этой работе" onPress={() => openNorm({workId})} />
          </Card>
        ))}
      >
        <Muted>
          При проведении выработки материал списывается сам: объём работы × расход. Тап - открыть
          норму.
        </Muted>
        {norms.length === 0 && (
          <Card>
            <Muted>Норм пока нет. Добавьте кнопкой «+».</Muted>
          </Card>
        )}
      </LongScreen>
      <Fab inStack main={{icon: 'plus', label: 'Новая норма', onPress: () => openNorm()}} />
    </>
  );
}

const styles = StyleSheet.create({
  work: {marginBottom: spacing.md},
});
