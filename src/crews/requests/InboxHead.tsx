import {ToRates} from '#/crews/rates/ToRates';
import {formatRub} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {UPDATE_APP_TO_APPLY} from '#/server/formats/team/requests';
import {receivedWithoutStock} from '#/team/owner/apply/request-terms';
import {inboxRow} from '#/team/owner/inbox/inbox-row';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {BrigadeTag} from '#/widgets/crews/BrigadeTag';
import {SoftChip} from '#/widgets/crews/SoftChip';
import {
  bookingNote,
  crewMoneyNote,
  IN_CREW_REPORT,
  inboxFlags,
  missingRateNote,
  termsLine,
} from './inbox-card';

type InboxHeadProps = {req: OwnerRequest; busy: boolean; onConsent: (consent: boolean) => void};

/** Whose request it is, where it stands, and what of it will enter the books. */
export function InboxHead({req, busy, onConsent}: InboxHeadProps) {
  const {title, amount, chip} = inboxRow(req);
  const {unsupported, consentOffered, inReport, proposalsOpen} = inboxFlags(req);
  const isPriceless = req.kind === 'writeoff' || (proposalsOpen && amount === 0);
  const booking = bookingNote(req);
  const money = crewMoneyNote(req);
  const missingRate = missingRateNote(req);
  const terms = termsLine(req);
  return (
    <Card>
      <BrigadeTag
        name={req.brigade}
        memberId={req.member_id}
        right={isPriceless ? undefined : formatRub(amount)}
      />
      <Title>{req.object_name ? `${title} · ${req.object_name}` : title}</Title>
      <SoftChip chip={chip} />
      {money && <Muted>{money}</Muted>}
      {missingRate && <ToRates crew={req.member_id} note={missingRate} />}
      {unsupported && <Body danger>{UPDATE_APP_TO_APPLY}</Body>}
      {receivedWithoutStock(req) && (
        <Muted>
          Материал заказчика (то есть ваш): примется «получено, без прихода» - на ваш склад и в
          деньги не войдёт.
        </Muted>
      )}
      {booking && <Muted>{booking}</Muted>}
      {terms && <Muted>{terms}</Muted>}
      {consentOffered && (
        <Button
          title={
            req.consent ? 'Не компенсировать эту закупку' : 'Согласен компенсировать эту закупку'
          }
          kind="secondary"
          disabled={busy}
          onPress={() => onConsent(!req.consent)}
        />
      )}
      {inReport && <Body>{IN_CREW_REPORT}</Body>}
    </Card>
  );
}
