/*
 * Builds a whole report command from its operation, with null in each field that `said` doesn't
 * give.
 */
import type {ReportCommand} from '#/server/formats/reports';

const NOTHING = {
  section: null,
  pct: null,
  ref: null,
  name: null,
  unit: null,
  qty: null,
  price: null,
  percent_of_materials: null,
  on: null,
};

export function command(op: ReportCommand['op'], said: Partial<ReportCommand> = {}): ReportCommand {
  return {op, ...NOTHING, ...said};
}
