/*
 * Draws the day's tasks on home as cards, with one button that leads to the place of the task and
 * one that hides it. The cards come from a memoized reading of the workspace database and the
 * debts passed in, and are read again when the app comes to the foreground. Pressing the action
 * sends the card through `routeOf` to the router; hiding goes through a dialog whose choices
 * depend on the card's kind.
 */
import type {Href} from 'expo-router';
import {router} from 'expo-router';
import {useEffect, useMemo} from 'react';
import {targetRoute} from '#/assistant/audit/findings';
import {seedDeps} from '#/db/app-db';
import {keptReading} from '#/db/kept-reading';
import type {ObjectBalance} from '#/ledger/money/home-money';
import type {InsightCard} from '#/notify/insight-card';
import {hideInsight, homeInsights} from '#/notify/insights';
import {onForeground} from '#/platform/app-state';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {moveRoute} from '#/widgets/materials/StockTiles';

/**
 * There is no default case: under strict null checks a new kind of route without a case here fails
 * to compile, as the function could then end without a path.
 */
function routeOf({action}: InsightCard): Href {
  switch (action.route) {
    case 'jobs':
      return '/jobs';
    case 'receipt':
      return '/receipt';
    case 'receipt_later':
      return {pathname: '/receipt', params: {later: '1'}};
    case 'trash':
      return '/trash';
    case 'record':
      return targetRoute(action.target);
    case 'object':
      return {pathname: '/object/[id]', params: {id: action.objectId}};
    case 'requests':
      return {pathname: '/object/[id]/requests', params: {id: action.objectId}};
    case 'report':
      return {
        pathname: '/report/[objectId]/[id]',
        params: {objectId: action.objectId, id: action.reportId},
      };
    case 'move':
      return moveRoute(action.move);
    case 'crew_material':
      return {pathname: '/crew/[id]/material', params: {id: action.crewId}};
    case 'crew_reports':
      return {pathname: '/team/reports', params: {object: action.objectId}};
  }
}

/** The tasks of the day. */
export function InsightCards({debts}: {debts: ReadonlyMap<string, ObjectBalance>}) {
  const db = useWorkspaceDb();
  // The reading is itself the dependency of the query below, so it has to stay the same function
  // between renders; a new database or a new map of debts makes a new one.
  const read = useMemo(() => keptReading(db, now => homeInsights(db, now, debts)), [db, debts]);
  const [{cards, more}, reload] = useDbQuery(read, [read]);
  // The evening has a task of its own, though nothing was written since the afternoon.
  useEffect(() => onForeground(reload), [reload]);
  // Hooks stand above this return, since React needs the same hooks on each render.
  if (cards.length === 0) return null;

  // `hide(mode)` gives back a handler, so nothing is written while the dialog is being built, only
  // once a choice is pressed.
  const askToHide = (card: InsightCard) => {
    const hide = (mode: 'today' | 'done' | 'never') => () =>
      attempt(() => hideInsight(db, card, mode, seedDeps));
    // A customer's comment gets 'done', which concerns this card, where other kinds get 'never',
    // which silences the whole kind.
    const isComment = card.kind === 'customer_comment';
    appAlert(
      'Скрыть подсказку?',
      isComment
        ? 'Слова заказчика останутся на объекте, под отчётом.'
        : '«Не показывать такие» уберёт подсказки этого вида по всем объектам, насовсем.',
      [
        {text: 'До завтра', onPress: hide('today')},
        isComment
          ? {text: 'Больше не напоминать', onPress: hide('done')}
          : {text: 'Не показывать такие', style: 'destructive', onPress: hide('never')},
      ],
      {cancelable: true},
    );
  };
  // With 3 cards shown and `more` at 2 the heading says 5, and the last line says that 2 are still
  // to come.
  return (
    <>
      <Muted>{`Задачи на сегодня: ${cards.length + more}`}</Muted>
      {cards.map(card => (
        <Card key={card.key}>
          <Body bold>{card.title}</Body>
          <Muted>{card.hint}</Muted>
          <ButtonRow>
            <Button
              title={card.action.label}
              kind="secondary"
              onPress={() => router.push(routeOf(card))}
            />
            <Button title="Скрыть" kind="secondary" onPress={() => askToHide(card)} />
          </ButtonRow>
        </Card>
      ))}
      {more > 0 && <Muted>{`ещё ${more} - появятся, когда закроете эти`}</Muted>}
    </>
  );
}
