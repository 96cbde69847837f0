/*
 * Times the audit and the assistant's read tools on one large set of contractor's books and prints
 * a line for each, marked when it takes longer than its aim. The audit runs once first through a
 * wrapper that collects its queries; the findings of that run also supply the list for the hiding
 * test. Whole calls go through the quickest of several tries, while the stepwise audit keeps its
 * own minimum for each step. A missed aim is only printed and stops nothing.
 */
import {auditFindings, auditInSteps} from '#/assistant/audit/audit-data';
import {splitFindings} from '#/assistant/audit/findings';
import type {ReadToolName} from '#/assistant/tools/read-tools';
import {READ_TOOLS} from '#/assistant/tools/read-tools';
import type {Database} from '#/db/database';
import type {ToolArgs} from '#/server/formats/assistant';
import {contractorsBooks, TODAY} from './ledger/ten-years';
import type {Statement} from './ledger/timing';
import {noting, quickest, stopwatch, timed} from './ledger/timing';

const AUDIT_AIM_MS = 400;
const STEP_AIM_MS = 100;
const OVERVIEW_AIM_MS = 2000;
const TOOL_AIM_MS = 300;
const FRAME_MS = 16;
const LONGEST_PERIOD = {from: '2025-02-24', to: TODAY};

function printTime(name: string, aim: number, run: () => unknown): void {
  printMs(
    name,
    aim,
    quickest(() => timed(run)),
  );
}

function printMs(name: string, aim: number, ms: number): void {
  console.log(name.padEnd(40), `${ms.toFixed(0).padStart(6)} ms`, ms > aim ? `over ${aim} ms` : '');
}

function printTool<Name extends ReadToolName>(db: Database, name: Name, args: ToolArgs<Name>) {
  // Two tools get 2000 ms and the others 300 ms. The scope does not change the aim, so a price of
  // one object is held to the same limit as the prices of all.
  const aim = name === 'get_overview' || name === 'run_audit' ? OVERVIEW_AIM_MS : TOOL_AIM_MS;
  const label = 'object_id' in args ? `${name}, of one object` : name;
  printTime(label, aim, () => READ_TOOLS[name](db, args, TODAY));
}

/** For how long the page can't answer the user; the quickest of some rounds, step by step. */
async function longestStep(db: Database): Promise<number> {
  // Holds the quickest time of each step by its position, which needs every round to walk the same
  // steps in the same order. Rounds of 12 and 80 ms, then 15 and 60 ms, leave 12 and 60, and the
  // answer is 60.
  const quickestOf: number[] = [];
  for (let round = 0; round < 5; round++) {
    let step = 0;
    let elapsed = stopwatch();
    const note = () => {
      const ms = elapsed();
      quickestOf[step] = Math.min(ms, quickestOf[step] ?? Infinity);
      step++;
      // Started anew after the bookkeeping, so that the next step is not charged for it.
      elapsed = stopwatch();
    };
    await auditInSteps(db, () => {
      note();
      return Promise.resolve();
    });
    // Closes the stretch between the last pause and the end of the audit, which no callback would
    // note.
    note();
  }
  return Math.max(...quickestOf);
}

/** Times the audit and what the assistant reads after ten busy years. */
export async function assistant(): Promise<void> {
  const books = contractorsBooks({yearsBefore: true});
  const {db, house: object_id} = books;
  const queries: Statement[] = [];
  const findings = auditFindings(noting(books, queries));
  console.log(`the audit: ${findings.length} findings, in ${queries.length} queries`);
  printTime('audit', AUDIT_AIM_MS, () => auditFindings(db));
  printMs('its longest step', STEP_AIM_MS, await longestStep(db));
  // Copies of the first finding that differ only in their id, so 'finding 0' picks out exactly
  // one. The audit must have found something for there to be a finding to copy.
  const many = Array.from({length: 5000}, (_, i) => ({...findings[0]!, id: `finding ${i}`}));
  printTime('hiding one of 5000 findings', FRAME_MS, () => splitFindings(many, ['finding 0']));

  printTool(db, 'get_overview', {});
  printTool(db, 'run_audit', {});
  printTool(db, 'list_objects', {status: 'all'});
  printTool(db, 'get_object', {object_id});
  for (const scope of [{}, {object_id}]) {
    printTool(db, 'get_price', scope);
    printTool(db, 'get_stock', scope);
    for (const name of ['get_outputs', 'get_material_usage', 'get_cash'] as const) {
      printTool(db, name, {...LONGEST_PERIOD, ...scope});
    }
  }
}
