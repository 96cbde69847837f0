import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {isRecord} from '#/db/json-members';
import {getSetting, setIfChanged} from '#/db/settings';
import {storedJson} from '#/db/stored-json';

const SETTING = 'razu_brigade_map';

/** A crew as objects and records show it. */
export interface BrigadeMark {
  id: string;
  name: string;
  /** Its place among the crew colours, or none. */
  color: number | null;
  /** Invited, but not joined yet. */
  invite?: true;
}

/** The crews on each of the owner's objects, by object id. */
export type BrigadeMap = ReadonlyMap<string, readonly BrigadeMark[]>;

interface CrewOnObjects {
  id: string;
  name: string;
  color?: number | null;
  objects: readonly string[];
  invite?: boolean;
}

export function buildBrigadeMap(crews: readonly CrewOnObjects[]): BrigadeMap {
  const map = new Map<string, BrigadeMark[]>();
  for (const {id, name, color, objects, invite} of crews) {
    const mark: BrigadeMark = {id, name, color: color ?? null, ...(invite && {invite: true})};
    for (const objectId of objects) map.set(objectId, [...(map.get(objectId) ?? []), mark]);
  }
  return map;
}

/** Takes what is sound out of the stored text: a damaged map never stops a screen. */
export function parseBrigadeMap(text: string | null): BrigadeMap {
  const map = new Map<string, BrigadeMark[]>();
  const stored = storedJson(text);
  if (!isRecord(stored)) return map;
  for (const [objectId, marks] of Object.entries(stored)) {
    if (Array.isArray(marks)) map.set(objectId, marks.flatMap(soundMark));
  }
  return map;
}

let lastRead = {text: '', map: parseBrigadeMap(null)};

export function readBrigadeMap(db: Database): BrigadeMap {
  const text = getSetting(db, SETTING) ?? '';
  // A list of objects asks for the same map once a row.
  if (text !== lastRead.text) lastRead = {text, map: parseBrigadeMap(text)};
  return lastRead.map;
}

export function saveBrigadeMap(db: Database, map: BrigadeMap, deps: ServiceDeps): void {
  setIfChanged(db, SETTING, JSON.stringify(Object.fromEntries(map)), deps);
}

function soundMark(value: unknown): BrigadeMark[] {
  if (!isRecord(value)) return [];
  const {id, name, color, invite} = value;
  if (typeof id !== 'string' || typeof name !== 'string') return [];
  return [
    {
      id,
      name,
      color: Number.isInteger(color) ? (color as number) : null,
      ...(invite === true && {invite}),
    },
  ];
}
