/*
 * Heads the request card with the crew, the sum, the state and notes on what acceptance will do to
 * the books. Everything is derived from the request on each render, and a note that doesn't apply
 * leaves no trace. The session and the decision runner are only passed on, to the material terms.
 */
import {router} from 'expo-router';
import {ToRates} from '#/crews/rates/ToRates';
import {formatRub} from '#/domain';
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
} from './inbox-card';
import {MaterialTerms} from './MaterialTerms';
import type {RequestProps} from './useDecisions';

/** Whose request it is, where it stands, and what of it will enter the books. */
export function InboxHead({req, ...deciding}: RequestProps) {
  const {title, amount, chip} = inboxRow(req);
  const {unsupported, inReport, proposalsOpen} = inboxFlags(req);
  // A write-off never shows a sum. A zero is hidden only while proposals are open: with them 0 ₽
  // is left out, without them it is printed, and an amount such as 500 is shown in both cases
  // unless it is a write-off.
  const isPriceless = req.kind === 'writeoff' || (proposalsOpen && amount === 0);
  const booking = bookingNote(req);
  const money = crewMoneyNote(req);
  // Also the switch for the link to the rates, which appears only when there is such a note.
  const missingRate = missingRateNote(req);
  return (
    <Card>
      <BrigadeTag
        name={req.brigade}
        memberId={req.member_id}
        right={isPriceless ? undefined : formatRub(amount)}
      />
      <Title>{req.object_name ? `${title} · ${req.object_name}` : title}</Title>
      {/* Above all that a decision changes: it would move from under the finger. */}
      {req.object_id && (
        <Button
          title="К объекту"
          kind="secondary"
          onPress={() => router.push({pathname: '/object/[id]', params: {id: req.object_id}})}
        />
      )}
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
      <MaterialTerms req={req} {...deciding} />
      {inReport && <Body>{IN_CREW_REPORT}</Body>}
    </Card>
  );
}
