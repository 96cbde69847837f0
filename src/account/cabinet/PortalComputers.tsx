/*
 * Lists the computers that have access and lets the user revoke one after a warning. The list is
 * fetched on focus and again when the account or version changes; a revocation puts the list from
 * revokeComputer in its place.
 */
import {useIsFocused} from 'expo-router';
import {useEffect, useState} from 'react';
import {scopedKeloClient} from '#/server/clients';
import type {PortalComputer} from '#/server/formats/team/cabinet';
import {askBeforeLoss} from '#/ui/dialogs/ask-before-loss';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {computerRow, revokeComputer} from './computers';
import {useCabinetTask} from './useCabinetTask';

type PortalComputersProps = {
  account: number;
  /** Rises when the list is to be fetched again. */
  version: number;
};

export function PortalComputers({account, version}: PortalComputersProps) {
  const [busy, run] = useCabinetTask(account);
  const [computers, setComputers] = useState<PortalComputer[]>([]);
  const isFocused = useIsFocused();

  useEffect(() => {
    // Losing focus also reruns the effect, and this return keeps a hidden screen from fetching.
    if (!isFocused) return;
    // Each run has its own flag. The cleanup lowers it, so a slow reply for an earlier account or
    // version can't overwrite a newer list.
    let isLatest = true;
    scopedKeloClient(account)
      .team.portalComputers()
      .then(fetched => isLatest && setComputers(fetched))
      // The last list stays.
      .catch(() => {});
    return () => {
      isLatest = false;
    };
  }, [isFocused, account, version]);

  // The list on screen goes along as the fallback for a failed refetch. If the revocation itself
  // fails, setComputers isn't reached and the row stays.
  const revoke = (id: string) =>
    run(async api => setComputers(await revokeComputer(api, computers, id)));
  const askToRevoke = (id: string) =>
    askBeforeLoss(
      'Отозвать доступ этого компьютера?',
      'Кабинет на нём закроется, а изменения с него, которые ещё не дошли до телефона, пропадут. Чтобы войти снова, понадобится подтверждение на телефоне.',
      'Отозвать',
      () => revoke(id),
    );

  // Also true before the first fetch has answered, so no empty card flashes up.
  if (computers.length === 0) return null;
  return (
    <Card>
      <Title>Компьютеры с доступом</Title>
      {computers.map(computerRow).map(({id, title, lines: [network, term]}) => (
        <Card key={id}>
          <Body bold>{title}</Body>
          <Muted>{network}</Muted>
          <Muted>{term}</Muted>
          <Button title="Отозвать" kind="danger" disabled={busy} onPress={() => askToRevoke(id)} />
        </Card>
      ))}
    </Card>
  );
}
