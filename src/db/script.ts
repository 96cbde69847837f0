import type {Database} from './database';
import type {SqlConnection} from './sql-connection';

/**
 * Runs many statements as one call, also in the middle of a transaction: in the browser each call is a
 * trip to the database's worker, on which a busy machine lets the page wait.
 */
export function runScript(db: Database, script: string): void {
  // A transaction doesn't say to which connection it belongs, but its session does.
  const {session} = db as Database & {session: {client: SqlConnection}};
  session.client.execSync(script);
}
