import {appDb, seedDeps} from '#/db/app-db';
import {openAllForTeam} from '#/sync/capture/opening';

/** A computer that was let in is to see every object. What fails here, the owner's next pass tries again. */
export function openAllForCabinet(): void {
  openAllForTeam(appDb, seedDeps).catch(() => {});
}
