import {sql} from 'drizzle-orm';
import type {WireRecord} from '#/server/formats/team-records';
import {openForTeam} from '#/sync/capture/opening';
import {openReportBooks} from '../books/report-books';

/** Books with one open object that the server has confirmed; the outbox is empty. */
export function openCapturedBooks() {
  const books = openReportBooks();
  const {db, deps, site} = books;

  /** In the order of capture. */
  const outbox = (entity?: string) =>
    db
      .all<{seq: number; body: string}>(sql`SELECT seq, body FROM _team_dirty ORDER BY seq, rowid`)
      .map(({seq, body}) => ({...(JSON.parse(body) as WireRecord), seq}))
      .filter(record => !entity || record.entity === entity);

  /** As if all had been sent, each with revision 1. */
  const confirmAll = () => {
    db.run(sql`
      INSERT OR IGNORE INTO _team_versions (entity, record_id, revision)
      SELECT entity, record_id, 1 FROM _team_dirty`);
    db.run(sql`DELETE FROM _team_dirty`);
  };

  /** As an earlier release left an object that it had begun to move out to a crew. */
  const transferMarker = (objectId: string, phase = 'applied', archive: unknown = []): string => {
    const id = deps.newId();
    db.run(sql`
      INSERT INTO razu_transfer_markers
      VALUES (${id}, ${objectId}, '', ${phase}, '', ${JSON.stringify(archive)}, '', '', NULL, '', '')`);
    return id;
  };

  openForTeam(db, site, deps);
  confirmAll();
  return {...books, outbox, confirmAll, transferMarker};
}
