import {useEffect, useState} from 'react';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Muted} from '#/ui/kit/Text';
import {correctionNote} from './inbox-card';
import type {OwnerSession} from './owner-session';
import {askToUndo} from './undo';
import type {RequestProps} from './useDecisions';

/** On an accepted record that nobody has asked about: what the owner can do if it is wrong. */
export function CorrectionCard({session, req, busy, run}: RequestProps) {
  const isBilled = useIsBilled(session, req);
  if (isBilled === null) return null;
  return (
    <Card>
      <Muted>{correctionNote(req, isBilled)}</Muted>
      {!isBilled && (
        <Button
          title="Отменить приёмку"
          kind="secondary"
          disabled={busy}
          onPress={() => askToUndo(session, req, run)}
        />
      )}
    </Card>
  );
}

/**
 * Whether the owner has accepted the report that lists the record, which only the server knows. Null until
 * it has answered; without an answer it is left to refuse the undo.
 */
function useIsBilled({client, space}: OwnerSession, {report_id}: OwnerRequest): boolean | null {
  const {team} = client;
  const [waiting, setWaiting] = useState<readonly (string | null)[] | null>(null);
  useEffect(() => {
    if (!report_id) return;
    void team.allMemberReports(space, 'submitted').then(
      reports => setWaiting(reports.map(({id}) => id)),
      () => setWaiting([report_id]),
    );
  }, [team, space, report_id]);
  if (!report_id) return false;
  return waiting && !waiting.includes(report_id);
}
