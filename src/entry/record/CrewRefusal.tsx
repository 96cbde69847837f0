import {Body} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';

/** At the head of a form that the object's owner has closed. */
export function CrewRefusal({refusal}: {refusal?: string | null}) {
  return refusal ? (
    <WarnCard>
      <Body>{refusal}</Body>
    </WarnCard>
  ) : null;
}
