import {useEffect, useState} from 'react';
import {appDb, openingError, seedDeps} from '#/db/app-db';
import {takeEndedForms} from '#/widgets/forms/unfinished-forms';
import type {DatabaseReadiness} from './start-database';
import {startDatabase} from './start-database';

export function useDatabaseReady(): DatabaseReadiness {
  const [readiness, setReadiness] = useState<DatabaseReadiness>({status: 'loading'});
  useEffect(() => {
    const started = startDatabase(appDb, seedDeps, openingError);
    // Before any screen is drawn: the one at the browser's address takes its own input back.
    if (started.status === 'ready') takeEndedForms();
    setReadiness(started);
  }, []);
  return readiness;
}
