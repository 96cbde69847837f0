import {seedShippedContent} from '#/content/shipped';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {engineMessage} from '#/db/engine-message';
import {migrateTo} from '#/db/migrate';

export type DatabaseReadiness =
  {status: 'loading'} | {status: 'ready'} | {status: 'error'; message: string};

export interface StartStep {
  /** Says in the error message what failed. */
  name: string;
  /** A failure is only a warning in the console. */
  optional?: boolean;
  run: (db: Database, deps: ServiceDeps) => void;
}

/** In this order, at every start. */
const startSteps: StartStep[] = [
  {name: 'Миграции', run: db => migrateTo(db)},
  {name: 'Начальные данные', run: seedShippedContent},
];

export function startDatabase(
  db: Database,
  deps: ServiceDeps,
  openingError: unknown,
  steps = startSteps,
): DatabaseReadiness {
  if (openingError !== null) return {status: 'error', message: engineMessage(openingError)};
  for (const {name, optional, run} of steps) {
    try {
      run(db, deps);
    } catch (error) {
      const message = `${name}: ${engineMessage(error)}`;
      if (!optional) return {status: 'error', message};
      console.warn(message);
    }
  }
  return {status: 'ready'};
}
