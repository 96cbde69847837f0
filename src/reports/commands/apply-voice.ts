import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {countedAlready} from '#/reports/editor/extras';
import {newLineUid} from '#/reports/lines/edited-lines';
import {setObjectMarkup} from '#/ledger/bills/markup';
import type {Ask} from '#/reports/session/questions';
import type {ReportDesk} from '#/reports/session/task-runner';
import type {ReportCommand} from '#/server/formats/reports';
import {applicable, applyCommands, planCommands, plannedText} from './commands';

interface OpenReport {
  objectId: string;
  desk: ReportDesk;
  ask: Ask;
  /** Those that an own line may be for. */
  rooms: readonly string[];
}

/**
 * Plans the commands anew, since the lines may have changed under the plan that was shown.
 * When it raises, neither the report nor the object's markups have changed.
 */
export function applyVoice(
  db: Database,
  {objectId, desk, ask, rooms}: OpenReport,
  commands: readonly ReportCommand[],
  deps: ServiceDeps,
): void {
  const before = desk.session();
  const plan = planCommands(before, commands);
  const state = applyCommands(before, plan, newLineUid, rooms);
  db.transaction(tx => {
    for (const section of ['work', 'material'] as const) {
      const percent = state.markup[section];
      if (percent !== before.markup[section]) setObjectMarkup(tx, objectId, section, percent, deps);
    }
  });
  desk.tell({type: 'commandsApplied', state});

  const skipped = plan.filter(({skip}) => skip).map(plannedText);
  const added = state.lines.filter(({uid}) => !before.lines.some(line => line.uid === uid));
  const told = [
    ...(skipped.length > 0
      ? [`Применено ${applicable(plan).length} из ${plan.length}: ${skipped.join('; ')}`]
      : []),
    ...added.flatMap(line => countedAlready(db, objectId, line)),
  ];
  if (told.length > 0) ask('Голосом', told.join('\n\n'));
}
