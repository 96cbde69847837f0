import {useEffect, useState} from 'react';
import {appDb, openingError, seedDeps} from '#/db/app-db';
import type {DatabaseReadiness} from './start-database';
import {startDatabase} from './start-database';

export function useDatabaseReady(): DatabaseReadiness {
  const [readiness, setReadiness] = useState<DatabaseReadiness>({status: 'loading'});
  useEffect(() => setReadiness(startDatabase(appDb, seedDeps, openingError)), []);
  return readiness;
}
