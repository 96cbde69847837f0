/*
 * Checks the books for mistakes and shows the findings as cards to fix, open or hide.
 * `useFindings` runs the audit in steps and repeats it after each write; `Findings` splits the
 * result by the stored dismissals into a visible and a hidden tab. A fix goes through a dialog to
 * `mend`, which writes it, takes the card away at once and has the books checked again. Price
 * findings may lead on to a question about the price list, drawn as `sheet`.
 */
import {useEffect, useMemo, useState} from 'react';
import {ActivityIndicator, StyleSheet, View} from 'react-native';
import {seedDeps} from '#/db/app-db';
import {writtenRows} from '#/db/kept-reading';
import type {AuditFinding, AuditFix} from '#/domain';
import {formatRub} from '#/domain';
import {objectWorksByIds} from '#/ledger/prices/object-price-list';
import {
  dismissalsOf,
  hideFinding,
  readDismissed,
  restoreFinding,
} from '#/ledger/dismissed-findings';
import {whenIdle} from '#/platform/idle';
import type {DialogButton} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Card} from '#/ui/kit/Card';
import {FolderTabs} from '#/ui/kit/FolderTabs';
import {LongScreen} from '#/ui/kit/LongScreen';
import {IconText, Muted} from '#/ui/kit/Text';
import {spacing, usePalette} from '#/ui/theme';
import {subscribePendingDelete} from '#/ui/undo/pending-delete';
import {useFlushOnBlur} from '#/ui/undo/usePendingDelete';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import {auditInSteps} from './audit-data';
import {applyAuditFix} from './audit-fixes';
import {FindingCard} from './FindingCard';
import {splitFindings, targetRoute} from './findings';

/** Years of books take a while to check; the screen answers in between, and the steps still go on. */
const LONGEST_PAUSE_MS = 100;

/** Read again whenever anything was written; until then the list stays as it is. */
function useFindings() {
  const db = useWorkspaceDb();
  // `written` serves only as a sign of change: when `look` or the query finds a new value, the
  // effect below runs the audit again.
  const [written, look] = useDbQuery(() => writtenRows(db), [db]);
  const [findings, setFindings] = useState<AuditFinding[] | null>(null);
  useEffect(() => {
    let isLatest = true;
    let callOff = () => {};
    // Once the effect is cleaned up, this promise is never resolved. An outdated audit therefore
    // stays suspended at its next pause and can't overwrite the newer list.
    const pause = () =>
      new Promise<void>(goOn => {
        if (isLatest) callOff = whenIdle(goOn, LONGEST_PAUSE_MS);
      });
    auditInSteps(db, pause).then(setFindings, error =>
      // Raised while drawing, it ends this screen and not the app.
      setFindings(() => {
        throw error;
      }),
    );
    return () => {
      // Both steps are needed: the flag stops pauses still to come, `callOff` the one already
      // waiting for an idle moment.
      isLatest = false;
      callOff();
    };
  }, [db, written]);
  // Compares by object identity, so pass the very object from the current list; a copy removes
  // nothing.
  const remove = (gone: AuditFinding) =>
    setFindings(shown => shown && shown.filter(finding => finding !== gone));
  return {findings, look, remove};
}

export function AuditScreen() {
  const {accent, bg} = usePalette();
  const {findings, ...changes} = useFindings();
  // Null lasts only until the first audit is through. Later audits leave the old list up while
  // they run, and an empty list counts as a result, so the spinner doesn't return.
  if (findings) return <Findings findings={findings} {...changes} />;
  return (
    <View style={[styles.waiting, {backgroundColor: bg}]}>
      <ActivityIndicator size="large" color={accent} />
      <Muted>Проверяю данные…</Muted>
    </View>
  );
}

type FindingsProps = {
  findings: AuditFinding[];
  look: () => void;
  remove: (finding: AuditFinding) => void;
};

function Findings({findings, look, remove}: FindingsProps) {
  const db = useWorkspaceDb();
  const {router, appAlert, isCurrent} = useWorkspaceActions();
  const [view, setView] = useState<'visible' | 'hidden'>('visible');
  const [dismissed] = useDbQuery(() => readDismissed(db), [db]);
  // Dismissals are read apart from the findings, so hiding a card only splits the same list anew
  // and needn't wait for an audit.
  const split = useMemo(() => splitFindings(findings, dismissed), [findings, dismissed]);
  const refreshTeam = useScreenRefresh();
  // The books are looked at after the refresh has finished, to take in what it brought.
  const refresh = () => refreshTeam().then(look);
  useEffect(() => subscribePendingDelete(look), [look]);
  useFlushOnBlur();
  const showsHidden = view === 'hidden';

  const {askAbout, correctDefault, sheet} = useOldPriceQuestion(db);

  // The new audit takes time, and until it ends the mended card would still be there to press.
  const lookWithout = (finding: AuditFinding) => {
    remove(finding);
    look();
  };
  const mend = (finding: AuditFinding, fix: AuditFix) => {
    // Read before the fix is applied, as afterwards the row would hold the new price. For a row at
    // 150 raised to 1500, `askAbout` needs 150 as `old_price` and 1500 as `price`.
    const priced = fix.op === 'raise_object_price' ? [fix.object_work_id] : [];
    const [line] = objectWorksByIds(db, priced);
    // The dialog can outlast the workspace it was opened in. If the fix fails, the finding stays
    // in the list and no price question follows.
    if (!isCurrent() || !attempt(() => applyAuditFix(db, fix, seedDeps))) return;
    lookWithout(finding);
    if (fix.op === 'raise_object_price' && line)
      askAbout([{...line, old_price: line.price, price: fix.price}]);
  };
  const answersTo = (finding: AuditFinding): DialogButton[] => {
    const {fix, mistyped} = finding;
    // A ready fix takes precedence; the choice between two prices is for findings without one.
    if (fix) return [{text: 'Исправить', onPress: () => mend(finding, fix)}];
    // The row is read when the dialog opens, and its price goes into the button text. If it is
    // gone by then, the dialog has only the cancel button.
    const [line] = objectWorksByIds(db, mistyped ? [mistyped.object_work_id] : []);
    if (!mistyped || !line) return [];
    const {object_work_id, default_price} = mistyped;
    // Shaped like a fix of the audit's own, so the second choice takes the same path through
    // `mend`, price question included.
    const raise = {op: 'raise_object_price', object_work_id, price: default_price} as const;
    return [
      {
        text: `В прайсе: верно ${formatRub(line.price)}`,
        onPress: () => {
          if (!isCurrent()) return;
          // Here the object's price is the right one and the price list is to follow. With 1500 on
          // the object and 15000 in the list, this passes 1500 as `price` and 15000 as
          // `old_price`; the other button would put 15000 on the object.
          correctDefault({...line, old_price: default_price});
          lookWithout(finding);
        },
      },
      {text: `На объекте: верно ${formatRub(default_price)}`, onPress: () => mend(finding, raise)},
    ];
  };
  const askToFix = (finding: AuditFinding) => {
    const question = finding.fix ? 'Исправить?' : 'Где опечатка?';
    const cancel = {text: 'Отмена', style: 'cancel'} as const;
    // With no answers to offer, the dialog still shows the details and can be cancelled.
    appAlert(finding.title, `${finding.detail}\n\n${question}`, [cancel, ...answersTo(finding)]);
  };
  const toOtherTab = (finding: AuditFinding) => {
    const move = showsHidden ? restoreFinding : hideFinding;
    // One finding can stand for several dismissals, and all of them have to move for its card to
    // change tabs.
    attempt(() => dismissalsOf(finding).forEach(id => move(db, id, seedDeps)));
  };

  // The tabs stay while the hidden view is open even if it has just emptied; otherwise restoring
  // the last card would leave no way back to the visible ones.
  return (
    <>
      <LongScreen
        onRefresh={refresh}
        rows={split[view].map(({key, finding}) => (
          <FindingCard
            key={key}
            finding={finding}
            hidden={showsHidden}
            onFix={() => askToFix(finding)}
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
      {sheet}
    </>
  );
}

/**
 * Gets the visible count alone, so the books are said to agree when all the findings left have
 * been hidden as "not a mistake".
 */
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
  waiting: {flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.md},
});
