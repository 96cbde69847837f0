/*
 * Picks the view for an event by its kind. A crew's pending request is drawn whole by its own
 * view, while other events get a body, with a crew head above it if they came from a request. The
 * kinds without a view of their own end up as a plain row of label and value.
 */
import {formatRub} from '#/domain';
import type {BrigadeEvent, FeedEvent, FeedOrigin} from '#/ledger/feeds/events';
import {Row} from '#/ui/kit/Row';
import {Muted} from '#/ui/kit/Text';
import {BrigadeTag} from '#/widgets/crews/BrigadeTag';
import {SoftChip} from '#/widgets/crews/SoftChip';
import {eventLine, requestAmount} from './event-texts';
import {OutputEventView} from './OutputEventView';
import {PurchaseEventView} from './PurchaseEventView';
import {ReportEventView} from './ReportEventView';

/** What happened, without its picture and without the tap. */
export function FeedEventView({e}: {e: FeedEvent}) {
  // Returning here also narrows the type: `EventBody` doesn't accept a brigade event.
  if (e.kind === 'brigade') return <PendingBrigadeView event={e} />;
  // `origin` and `total` exist on some kinds only, so they are looked for with `in`. The total
  // goes beside the crew's name, and without an origin no head is drawn.
  const origin = 'origin' in e ? e.origin : undefined;
  return (
    <>
      {origin && (
        <OriginHead origin={origin} right={'total' in e ? formatRub(e.total) : undefined} />
      )}
      <EventBody event={e} />
    </>
  );
}

/**
 * A kind without a case gets the plain row, so one that needs more than a label and a value has to
 * be added here.
 */
function EventBody({event}: {event: Exclude<FeedEvent, BrigadeEvent>}) {
  switch (event.kind) {
    case 'output':
      return <OutputEventView event={event} />;
    case 'purchase':
      return <PurchaseEventView event={event} />;
    case 'report':
      return <ReportEventView event={event} />;
    default:
      return <Row {...eventLine(event)} />;
  }
}

/** The crew whose request the record was made from. */
function OriginHead({origin, right}: {origin: FeedOrigin; right?: string}) {
  return (
    <>
      <BrigadeTag name={origin.brigade} memberId={origin.member_id} right={right} />
      {origin.ask && <SoftChip chip={origin.ask} />}
    </>
  );
}

const SHOWN_LINES = 4;

/** A crew's request that waits for the owner. */
function PendingBrigadeView({event}: {event: BrigadeEvent}) {
  // An `awaited` request says beside its title that it enters the books only after acceptance.
  const {brigade, member_id, title, note, lines, chip, awaited} = event;
  // Six lines show four and then "и ещё 2". With four or fewer this is zero or negative, and the
  // tail is left out.
  const more = lines.length - SHOWN_LINES;
  return (
    <>
      <BrigadeTag name={brigade} memberId={member_id} right={requestAmount(event)} />
      <Muted>{awaited ? `${title} · в учёт войдёт после приёмки` : title}</Muted>
      {note ? <Muted>{note}</Muted> : null}
      {lines.slice(0, SHOWN_LINES).map((line, index) => (
        <Muted key={index}>{`• ${line}`}</Muted>
      ))}
      {more > 0 && <Muted>{`и ещё ${more}`}</Muted>}
      <SoftChip chip={chip} />
    </>
  );
}
