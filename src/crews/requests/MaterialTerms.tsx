/*
 * Shows what was given before, the cost terms of a request and, where the flags offer it, a button
 * that sends the opposite of the present consent to the server. The consent is read from the
 * request, so the title turns over only when a fresh request is passed in.
 */
import {givenBefore} from '#/team/owner/inbox/given-before';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted, Warning} from '#/ui/kit/Text';
import {inboxFlags, termsLine} from './inbox-card';
import type {RequestProps} from './useDecisions';

/** Who bears the cost of the crew's material, which an acceptance settles. */
export function MaterialTerms({session, req, busy, run}: RequestProps) {
  const {db, client, space} = session;
  // Keyed by the request too, so a reloaded one is looked up again.
  const [given] = useDbQuery(() => givenBefore(db, req), [db, req]);
  const terms = termsLine(req);
  return (
    <>
      <Warning text={given} />
      {terms && <Muted>{terms}</Muted>}
      {inboxFlags(req).consentOffered && (
        <Button
          title={
            req.consent ? 'Не компенсировать эту закупку' : 'Согласен компенсировать эту закупку'
          }
          kind="secondary"
          disabled={busy}
          onPress={() => run(() => client.team.consent(space, req.id, !req.consent))}
        />
      )}
    </>
  );
}
