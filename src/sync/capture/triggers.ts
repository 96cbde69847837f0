/*
 * Builds the SQLite triggers that record writes to the entity tables, and keeps the installed set
 * in step with the code. Entity and ending together give a trigger its name, and the rule for that
 * ending gives its SQL. Installation compares names alone: names the code no longer produces are
 * dropped, absent ones created. Around migrations the order matters: `beforeMigrations` removes
 * the triggers and stashes the guards, then `afterMigrations` restores the guards and installs the
 * team's triggers anew.
 */
import {eq, sql} from 'drizzle-orm';
import type {Database} from '#/db/database';
import {immediately} from '#/db/immediately';
import {teamTriggerStash} from '#/db/schema/team';
import {runScript} from '#/db/script';
import type {Entity} from '#/server/formats/team-records';
import {DICTIONARIES, ENTITY_ORDER, OBJECT_TABLES} from './entity-order';
import {TEAM_FIELDS} from './fields';
import {
  ACTIVE,
  BUMP,
  CHILDREN,
  looseReferences,
  NOW,
  PARENTS,
  putRow,
  putRows,
  quote,
  retractRows,
  scope,
  supply,
  touchRows,
} from './statements';

/** An installed trigger is never compared with its definition: changed SQL needs a new prefix. */
export const TRIGGER_PREFIX = 'team_v2_';

interface TriggerDef {
  name: string;
  sql: string;
}

/**
 * The `when` parts are joined with AND behind `ACTIVE`, and the `body` statements with semicolons,
 * so neither may bring its own separator.
 */
interface Rule {
  event: string;
  when: string[];
  body: string[];
}

/**
 * The keys end up in trigger names. `upd` and `out` both follow updates but exclude each other:
 * one needs the new row in scope, the other needs it out of scope.
 */
const RULES = {
  ins: entity => capturing(entity, 'INSERT'),
  upd(entity) {
    // Stock bookkeeping writes the other columns of a material all the time.
    const watched = [...TEAM_FIELDS.materials, 'deleted_at'].join(', ');
    // SQLite fires `UPDATE OF` when the statement sets a listed column, even to the value it had.
    return capturing(entity, entity === 'materials' ? `UPDATE OF ${watched}` : 'UPDATE');
  },
  // The row is retracted as it was before the update, but with the time of the update that took it
  // out. Its children are found by its id, since their own rows have not changed.
  out: entity => ({
    event: 'UPDATE',
    when: [`NOT (${scope(entity, 'NEW')})`, scope(entity, 'OLD')],
    body: [
      BUMP,
      ...retractRows(entity, {row: 'OLD', updatedAt: 'NEW.updated_at'}),
      ...childrenOf(entity).flatMap(({child, link}) =>
        retractRows(child, {where: `r.${link} = OLD.id`}),
      ),
      ...putReferrers(entity),
    ],
  }),
  enter: entity => ({
    event: 'UPDATE OF object_id',
    when: [scope(entity, 'NEW'), `NOT (${scope(entity, 'OLD')})`],
    body: [
      ...childrenOf(entity).map(({child, link}) => touchRows(child, `${link} = NEW.id`)),
      BUMP,
      ...putReferrers(entity),
    ],
  }),
  // A delete has no NEW row, so the time comes from `NOW`.
  del: entity => ({
    event: 'DELETE',
    when: [scope(entity, 'OLD')],
    body: [BUMP, ...retractRows(entity, {row: 'OLD', updatedAt: NOW})],
  }),
} satisfies Record<string, (entity: Entity) => Rule>;

function capturing(entity: Entity, event: string): Rule {
  const body = [BUMP, ...supply(entity, 'NEW'), putRow(entity, 'NEW')];
  return {event, when: [scope(entity, 'NEW')], body};
}

/**
 * Each child in `CHILDREN` must have its entry in `PARENTS`, or putting the SQL together throws.
 */
function childrenOf(entity: Entity): {child: Entity; link: string}[] {
  return (CHILDREN[entity] ?? []).map(child => ({child, link: PARENTS[child]!.link}));
}

/** A row that stays must not go on naming a parent that has left, and which the server may never see. */
function putReferrers(parent: Entity): string[] {
  if (!CHILDREN[parent]) return [];
  return OBJECT_TABLES.flatMap(entity =>
    looseReferences(entity)
      .filter(reference => reference.entity === parent)
      .map(({field}) => putRows(entity, `r.${field} = NEW.id AND ${scope(entity, 'r')}`)),
  );
}

/**
 * An entity without children needs no `enter`, which exists to touch them.
 */
function endingsOf(entity: Entity): (keyof typeof RULES)[] {
  if (DICTIONARIES.includes(entity)) return ['ins', 'upd', 'del'];
  return CHILDREN[entity] ? ['ins', 'upd', 'out', 'enter', 'del'] : ['ins', 'upd', 'out', 'del'];
}

/** The SQL is put together only when it is asked for: an ordinary start needs the names alone. */
export function triggerDefs(): TriggerDef[] {
  return ENTITY_ORDER.flatMap(entity =>
    endingsOf(entity).map(ending => ({
      name: `${TRIGGER_PREFIX}${entity}_${ending}`,
      // All runs of whitespace shrink to one space, even inside quoted text, so no statement may
      // rely on line breaks or double spaces.
      get sql() {
        const {event, when, body} = RULES[ending](entity);
        return `CREATE TRIGGER ${quote(this.name)} AFTER ${event} ON ${quote(entity)}
          WHEN ${[ACTIVE, ...when].join(' AND ')}
          BEGIN ${body.join('; ')}; END`.replace(/\s+/g, ' ');
      },
    })),
  );
}

export function TEAM_TRIGGER_COUNT(): number {
  return triggerDefs().length;
}

function triggerNames(db: Database, pattern: string): string[] {
  return db
    .all<{
      name: string;
    }>(sql`SELECT name FROM sqlite_master WHERE type = 'trigger' AND name GLOB ${pattern}`)
    .map(({name}) => name);
}

/**
 * The pattern is wider than `TRIGGER_PREFIX`, so triggers under another `team_` prefix are found
 * too and can be dropped.
 */
export function teamTriggerNames(db: Database): string[] {
  return triggerNames(db, 'team_*');
}

function dropTrigger(tx: Database, name: string): void {
  tx.run(sql.raw(`DROP TRIGGER ${quote(name)}`));
}

/** Gives the names of the triggers that it had to create. */
export function ensureTeamTriggersTx(tx: Database): string[] {
  tx.run(sql`INSERT INTO _team_state (id) VALUES (1) ON CONFLICT DO NOTHING`);
  // Capture goes on by itself where the database already shows signs of sharing; nothing here
  // turns it off.
  tx.run(sql`
    UPDATE _team_state SET armed = 1
    WHERE armed = 0 AND (
      EXISTS (SELECT 1 FROM objects WHERE shared_at IS NOT NULL)
      OR EXISTS (SELECT 1 FROM _team_versions)
      OR EXISTS (SELECT 1 FROM _team_dirty))`);
  const definitions = triggerDefs();
  const current = new Set(definitions.map(({name}) => name));
  const installed = new Set(teamTriggerNames(tx));
  for (const name of installed) if (!current.has(name)) dropTrigger(tx, name);
  const missing = definitions.filter(({name}) => !installed.has(name));
  if (missing.length > 0) runScript(tx, missing.map(definition => `${definition.sql};`).join('\n'));
  return missing.map(({name}) => name);
}

export function ensureTeamTriggers(db: Database): string[] {
  return immediately(db, ensureTeamTriggersTx);
}

/** Switches capture on, mending the triggers first; false when they are still incomplete. */
export function armCapture(tx: Database): boolean {
  const isComplete = () => teamTriggerNames(tx).length === TEAM_TRIGGER_COUNT();
  if (!isComplete()) ensureTeamTriggersTx(tx);
  tx.run(sql`UPDATE _team_state SET armed = 1 WHERE armed <> 1`);
  return isComplete();
}

/** Migrations run without triggers that would capture their writes or refuse them. */
export function beforeMigrations(db: Database): void {
  const hasStash = db.all(sql`SELECT 1 FROM sqlite_master WHERE name = '_team_trigger_stash'`)[0];
  immediately(db, tx => {
    for (const name of teamTriggerNames(tx)) dropTrigger(tx, name);
    if (!hasStash) return;
    // The guards' SQL is read from the database itself, so it must be stashed before the drop.
    // Without the stash table they stay in place.
    for (const name of triggerNames(tx, 'razu_guard_*')) {
      tx.run(sql`
        INSERT INTO _team_trigger_stash (name, sql)
        SELECT name, sql FROM sqlite_master WHERE type = 'trigger' AND name = ${name}
        ON CONFLICT (name) DO UPDATE SET sql = excluded.sql`);
      dropTrigger(tx, name);
    }
  });
}

/** Gives the names of the guards that could not be put back; they wait for the next start. */
export function afterMigrations(db: Database): string[] {
  const failed: string[] = [];
  for (const stashed of db.select().from(teamTriggerStash).all()) {
    try {
      // Each guard has a transaction of its own: if its SQL fails, its stash row stays and the
      // other guards still return.
      immediately(db, tx => {
        if (!triggerNames(tx, '*').includes(stashed.name)) tx.run(sql.raw(stashed.sql));
        tx.delete(teamTriggerStash).where(eq(teamTriggerStash.name, stashed.name)).run();
      });
    } catch {
      failed.push(stashed.name);
    }
  }
  ensureTeamTriggers(db);
  return failed;
}
