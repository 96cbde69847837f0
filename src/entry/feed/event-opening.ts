import type {FeedEvent} from '#/ledger/feeds/events';
import type {RoutePath} from '#/ui/navigation/route-path';

/** What a tap on an event opens, and how its line says so. */
interface EventOpening {
  pathname: RoutePath;
  params: Record<string, string>;
  /** What a screen reader says about the tap. */
  hint: string;
  /** Only looks: nothing is changed there. */
  chevron?: boolean;
  /** The owner has to answer a crew. */
  waits?: boolean;
  /** Stands under the content. */
  note?: string;
}

const EDIT_SCREENS = {
  output: '/output/new',
  purchase: '/purchase/new',
  cash: '/cash/new',
  writeoff: '/writeoff/new',
  move: '/move/new',
} as const;

/** Null for an event that can't be opened; `objectId` is the object that the line belongs to. */
export function eventOpening(event: FeedEvent, objectId: string | null): EventOpening | null {
  const {kind, id} = event;
  if (kind === 'report') {
    const ofObject = objectId ?? event.at?.objectId;
    if (!ofObject) return null;
    const params = {objectId: ofObject, id};
    return {pathname: '/report/[objectId]/[id]', params, hint: 'Открыть отчёт', chevron: true};
  }
  if (kind === 'use') {
    return {pathname: '/writeoff/new', params: {useId: id}, hint: 'Открыть для правки'};
  }
  if (kind === 'handover') return null;
  if (kind === 'brigade') {
    return {
      pathname: '/team/inbox/[id]',
      params: {id},
      hint: 'Посмотреть, поправить, принять',
      chevron: true,
      waits: event.attention,
    };
  }
  if (kind === 'writeoff' && event.output_id) {
    return {
      pathname: '/output/new',
      params: {editId: event.output_id},
      hint: 'Открыть выработку',
      note: 'правится в выработке - нажмите',
    };
  }
  const origin = 'origin' in event ? event.origin : undefined;
  if (origin?.ask) {
    const params = {id: origin.request_id};
    return {pathname: '/team/inbox/[id]', params, hint: 'Просьба бригады', waits: true};
  }
  return {
    pathname: EDIT_SCREENS[kind],
    params: {editId: id, ...(objectId && {objectId})},
    hint: 'Открыть для правки',
  };
}
