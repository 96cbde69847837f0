/*
 * Shows one first step with a button that leads on and another that puts it off. A step not yet
 * begun goes to its screen through takeStep; a begun one goes to the jobs list while its record is
 * unread, and otherwise to its draft. The card keeps no state: dismissing writes to the app
 * database, and the caller decides which step is shown next.
 */
import {router} from 'expo-router';
import {appDb, seedDeps} from '#/db/app-db';
import {useOpenOutputDraft} from '#/entry/drafts/output-draft-actions';
import {isBrigadeObject} from '#/ledger/crews/links';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {ButtonRow} from '#/ui/kit/ButtonRow';
import {Card} from '#/ui/kit/Card';
import {Muted, Title} from '#/ui/kit/Text';
import type {RoutePath} from '#/ui/navigation/route-path';
import type {GuideStep} from './first-steps';
import {dismissGuideStep} from './first-steps';

/**
 * The Record type asks for every step key, so a new key does not compile until it has a button
 * title and a route.
 */
const ACTIONS: Record<GuideStep['key'], {title: string; pathname: RoutePath}> = {
  object: {title: 'Новый объект', pathname: '/object/new'},
  output: {title: 'Надиктовать', pathname: '/voice'},
  purchase: {title: 'Сфотографировать чек', pathname: '/receipt'},
  report: {title: 'Открыть отчёт', pathname: '/report/[objectId]'},
  payment: {title: 'Записать оплату', pathname: '/cash/new'},
};

function takeStep({key, objectId}: GuideStep): void {
  // What is bought goes to the warehouse, as the step says, but from there to no object of a crew's owner.
  const isForStock = key === 'purchase' && !isBrigadeObject(appDb, objectId);
  // A purchase for an object that is not a brigade's opens /receipt without an object; one for a
  // brigade object passes its objectId on, as a payment does.
  const params = objectId === null || isForStock ? {} : {objectId};
  router.push({pathname: ACTIONS[key].pathname, params});
}

/** One at a time, the first steps of a new user. */
export function GuideCard({step}: {step: GuideStep}) {
  const openDraft = useOpenOutputDraft();
  const {key, title, hint, begun} = step;
  const putAside = () => attempt(() => dismissGuideStep(appDb, key, seedDeps));
  return (
    <Card>
      <Muted>Следующий шаг</Muted>
      <Title>{title}</Title>
      <Muted>{hint}</Muted>
      <ButtonRow>
        {begun ? (
          <Button
            title={begun === 'unread' ? 'Открыть запись' : 'Проверить'}
            onPress={() => (begun === 'unread' ? router.push('/jobs') : openDraft(begun))}
          />
        ) : (
          <Button title={ACTIONS[key].title} onPress={() => takeStep(step)} />
        )}
        <Button title="Не сейчас" kind="secondary" onPress={putAside} />
      </ButtonRow>
    </Card>
  );
}
