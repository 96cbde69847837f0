import {useCallback, useEffect, useMemo, useState} from 'react';
import {ActivityIndicator, StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import type {AuditFinding, AuditFix} from '#/domain';
import {whenIdle} from '#/platform/idle';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {LongScreen} from '#/ui/kit/LongScreen';
import {IconText, Muted} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';
import {useFlushOnBlur, useReloadOnDeleteDone} from '#/ui/undo/usePendingDelete';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {auditFindings} from './audit-data';
import {applyAuditFix} from './audit-fixes';
import {FindingCard} from './FindingCard';
import {hideFinding, readDismissed, restoreFinding, splitFindings, targetRoute} from './findings';

const LONGEST_WAIT_MS = 400;

export function AuditScreen() {
  const {accent, bg} = usePalette();
  const [isDrawn, setDrawn] = useState(false);
  // Years of books take a while to check: the screen comes up first.
  useEffect(() => whenIdle(() => setDrawn(true), LONGEST_WAIT_MS), []);
  if (isDrawn) return <Findings />;
  return (
    <View style={[styles.waiting, {backgroundColor: bg}]}>
      <ActivityIndicator size="large" color={accent} aria-label="Проверяю данные" />
    </View>
  );
}

function Findings() {
  const db = useWorkspaceDb();
  const {router, appAlert, isCurrent} = useWorkspaceActions();
  const [view, setView] = useState<'visible' | 'hidden'>('visible');
  const [findings, reloadFindings] = useDbQuery(() => auditFindings(db), [db]);
  const [dismissed, reloadDismissed] = useDbQuery(() => readDismissed(db), [db]);
  const split = useMemo(() => splitFindings(findings, dismissed), [findings, dismissed]);
  const reload = useCallback(() => {
    reloadDismissed();
    reloadFindings();
  }, [reloadDismissed, reloadFindings]);
  const refresh = useScreenRefresh(reload);
  useReloadOnDeleteDone(reload);
  useFlushOnBlur();
  const showsHidden = view === 'hidden';

  const mend = (fix: AuditFix) => {
    if (isCurrent() && attempt(() => applyAuditFix(db, fix, seedDeps))) reload();
  };
  const askToFix = ({title, detail}: AuditFinding, fix: AuditFix) =>
    appAlert(title, `${detail}\n\nИсправить?`, [
      {text: 'Отмена', style: 'cancel'},
      {text: 'Исправить', onPress: () => mend(fix)},
    ]);
  const toOtherTab = ({id}: AuditFinding) => {
    const move = showsHidden ? restoreFinding : hideFinding;
    if (attempt(() => move(db, id, seedDeps))) reloadDismissed();
  };

  return (
    <LongScreen
      onRefresh={refresh}
      rows={split[view].map(({key, finding}) => (
        <FindingCard
          key={key}
          finding={finding}
          hidden={showsHidden}
          onFix={fix => askToFix(finding, fix)}
          onOpen={target => router.push(targetRoute(target))}
          onMove={() => toOtherTab(finding)}
        />
      ))}
    >
      {(split.hidden.length > 0 || showsHidden) && (
        <FolderTabs
          options={[
            {value: 'visible', label: 'Находки', count: split.visible.length},
            {value: 'hidden', label: 'Скрытые', count: split.hidden.length},
          ]}
          value={view}
          onChange={setView}
        />
      )}
      {showsHidden ? (
        <Muted>Скрытые находки - «это не ошибка».</Muted>
      ) : (
        <Verdict found={split.visible.length} />
      )}
    </LongScreen>
  );
}

function Verdict({found}: {found: number}) {
  if (found > 0) {
    return (
      <Muted>
        {`Нашёл: ${found}. Исправление - только по вашему подтверждению. «Скрыть» - если это не ошибка.`}
      </Muted>
    );
  }
  return (
    <Card>
      <IconText icon="check" tone="ok" bold>
        Всё сходится
      </IconText>
      <Muted>Дублей и расхождений не нашёл.</Muted>
    </Card>
  );
}

const styles = StyleSheet.create({
  waiting: {flex: 1, alignItems: 'center', justifyContent: 'center'},
});
