import type {OwnerRequest} from '#/server/formats/team/requests';
import {Button} from '#/ui/kit/Button';
import {Muted} from '#/ui/kit/Text';
import {inboxFlags, termsLine} from './inbox-card';
import type {OwnerSession} from './owner-session';
import type {Decisions} from './useDecisions';

type MaterialTermsProps = Decisions & {session: OwnerSession; req: OwnerRequest};

/** Who bears the cost of the crew's material, which an acceptance settles. */
export function MaterialTerms({session: {client, space}, req, busy, run}: MaterialTermsProps) {
  const terms = termsLine(req);
  return (
    <>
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
