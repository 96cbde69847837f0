import type {Database} from '#/db/database';
import {zoneKey} from '#/domain';
import {memberLocalObjects} from '#/ledger/crews/links';
import {parseTeamObjectKey, teamObjectKey} from '#/ledger/crews/object-key';
import type {JobContext} from '#/ledger/jobs/jobs';
import {voiceToday} from '#/recognition/voice-buys';
import {TEXT_MAX} from '#/server/formats/team/requests';
import type {VoiceOutputContext} from '#/server/formats/voice';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObject, memberObjects} from '#/team/member/mirror/member-objects';
import {FormError} from '#/ui/errors/form-error';

export type RouteTarget =
  {kind: 'personal'; objectId: string} | {kind: 'team'; object: MemberObject};

/** Whose object a picker's value names; null for a crew's object that the member no longer has. */
export function routeTarget(db: Database, value: string): RouteTarget | null {
  const key = parseTeamObjectKey(value);
  if (!key) return {kind: 'personal', objectId: value};
  const object = memberObject(db, key.space, key.objectId);
  return object && {kind: 'team', object};
}

/** The crews' objects that don't stand among the member's own already. */
export function unmirroredObjects(db: Database): MemberObject[] {
  return memberLocalObjects(db) ? [] : memberObjects(db);
}

export function teamObjectLabel({brigade, name}: Pick<MemberObject, 'brigade' | 'name'>): string {
  return `Бригада${brigade ? ` «${brigade}»` : ''} · ${name} - уйдёт владельцу на проверку`;
}

/** What a draft remembers of its object, for the time when the member has lost it. */
export function draftNames({name, space_name}: Pick<MemberObject, 'name' | 'space_name'>) {
  return {
    object_name: name.slice(0, TEXT_MAX.name),
    space_name: space_name.slice(0, TEXT_MAX.name),
  };
}

export function teamObjectChoices(db: Database, kind: 'work' | 'purchase' = 'work') {
  return unmirroredObjects(db)
    .filter(({view}) => view && (kind !== 'work' || view.works.length > 0))
    .map(object => ({
      value: teamObjectKey(object.space, object.object_id),
      label: teamObjectLabel(object),
    }));
}

export function sameNameTeamObject(db: Database, name: string): MemberObject | null {
  const key = zoneKey(name);
  return memberObjects(db).find(object => zoneKey(object.name) === key) ?? null;
}

export function memberVoiceContext({view}: MemberObject, now = new Date()): VoiceOutputContext {
  const works = (view?.works ?? []).map(({id, name, unit, price}) => ({
    id,
    name,
    unit,
    price: price ?? 0,
  }));
  return {works, materials: [], norms: [], ...voiceToday(now)};
}

/** The job of work dictated on a crew's object; null when `value` is one of the member's own. */
export function teamVoiceJob(db: Database, value: string): JobContext | null {
  const target = routeTarget(db, value);
  if (!target) throw new FormError('Объект бригады недоступен: обновите список объектов');
  if (target.kind === 'personal') return null;
  const {space, object_id} = target.object;
  const ctx = memberVoiceContext(target.object);
  return {kind: 'voice_output', object_id: value, ctx, team: {space, object_id}};
}
