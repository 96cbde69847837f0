import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setJsonSetting} from '#/db/settings';
import type {Money} from '#/domain';
import type {DraftWriteoff} from '#/ledger/output/norm-material';
import type {OutputLine, OutputMaterial} from '#/ledger/output/outputs';
import type {MemberReportLine} from '#/server/formats/team/crew-reports';

// Noted before the server is told of the acceptance: its answer or a photo may get lost, and a later pass then enters
// the crew's work.

/** What the owner has decided for his own books as he accepted a crew's work. */
export interface Decision {
  /** His own records of that work. It stays for an undo. */
  replaced?: readonly string[];
  /** What was taken out of a record that has other works, too. */
  parts?: readonly ReplacedPart[];
  /** What lies there and is to be written off with it. */
  lying?: readonly DraftWriteoff[];
  /** It was done on top of what stands in the books already, which comes to so much. */
  again?: Money;
}

interface ReplacedPart {
  /** What is left of the record. */
  of: string;
  items: readonly OutputLine[];
  writeoffs: readonly OutputMaterial[];
}

const SETTING = 'decided_for_crews';

/** By request. */
export type Decisions = ReadonlyMap<string, Decision>;

const noted = (db: Database) =>
  (getJsonSetting(db, SETTING) ?? {}) as Readonly<Partial<Record<string, Decision>>>;

export const decisionOn = (db: Database, requestId: string): Decision => noted(db)[requestId] ?? {};

export function noteDecision(
  db: Database,
  requestId: string,
  decision: Decision,
  deps: ServiceDeps,
): void {
  const {[requestId]: before, ...others} = noted(db);
  if (Object.keys(decision).length > 0) {
    setJsonSetting(db, SETTING, {...others, [requestId]: decision}, deps);
  } else if (before) setJsonSetting(db, SETTING, others, deps);
}

/** Of records that are accepted with their report. What an attempt that failed has noted counts no more. */
export function noteDecisions(
  db: Database,
  records: readonly Pick<MemberReportLine, 'request_id' | 'status'>[],
  decisions: Decisions,
  deps: ServiceDeps,
): void {
  for (const {request_id: id, status} of records) {
    if (status === 'pending') noteDecision(db, id, decisions.get(id) ?? {}, deps);
  }
}
