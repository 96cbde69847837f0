/*
 * Turns commands from the server into a plan the owner can read, and then into a new report state.
 * The context sent out names lines by refs built from their uids, and the commands that come back
 * are matched to lines by the same refs. Planning words each command against one unchanged state
 * and gives a skip reason to what can't be done. Applying drops the skipped commands and runs the
 * others in order, each on the result of the one before. Both steps share the helpers that find
 * lines, round quantities and build extras, so the text and the change follow the same rules.
 */
import {
  applySectionMarkup,
  extraLine,
  formatRub,
  hasOwnPrice,
  inRoom,
  markAdjusted,
  overrideLinePrice,
  qtyWithUnit,
  roomNamed,
  roundQty,
  shareOfMaterial,
  lineTitle,
} from '#/domain';
import {totalToStore} from '#/ledger/limits';
import type {ExtraChoice} from '#/reports/editor/extras';
import {leaveOut, replaceLine} from '#/reports/editor/line-changes';
import type {EditedLine, ReportEditState} from '#/reports/lines/edited-lines';
import {billedLines, materialsBilled} from '#/reports/lines/edited-lines';
import type {ReportCommand, ReportCommandContext} from '#/server/formats/reports';

/** A command as the owner reads it before anything changes. */
export interface PlannedCommand {
  command: ReportCommand;
  text: string;
  /** Why it won't be applied. */
  skip?: string;
}

/**
 * Limits on what is sent, not on the report: lines past the first 500 stay in the state but are
 * not described to the server.
 */
const MOST_LINES = 500;
const MOST_EXTRAS = 100;

/**
 * Keyed by line kind; the words are in the case that "Наценка на" needs.
 */
const SECTION_WORD = {work: 'работы', material: 'материалы'};
/**
 * Shared by the planners that need an existing line; its skip keeps the command from being
 * applied.
 */
const NO_LINE = {text: 'Строка не найдена', skip: 'нет такой строки'};

/**
 * A line with uid 7 is "L7". The context sends this spelling and lineOf compares with it, so both
 * have to go through here.
 */
const refOf = (line: EditedLine) => `L${line.uid}`;

/**
 * Shortens the copy for the request; the line in the report keeps its full name and unit.
 */
const shortened = ({name, unit}: {name: string; unit: string}) => ({
  name: name.slice(0, 300),
  unit: unit.slice(0, 20),
});

/** What the server is told of the report, the lines that the editor hides too. */
export function commandContext(
  state: ReportEditState,
  extras: readonly ExtraChoice[],
): ReportCommandContext {
  const {lines, markup, includeMaterials} = state;
  // Lines that billedLines doesn't return are described too, and fall back to their own
  // price_billed below.
  const billed = new Map(billedLines(state).map(line => [line.uid, line.price_billed]));
  return {
    markup,
    include_materials: includeMaterials,
    lines: lines.slice(0, MOST_LINES).map(line => ({
      ref: refOf(line),
      kind: line.kind,
      ...shortened({name: lineTitle(line), unit: line.unit}),
      qty: line.qty_billed,
      price: billed.get(line.uid) ?? line.price_billed,
    })),
    extras: extras.slice(0, MOST_EXTRAS).map(extra => ({
      ...shortened(extra),
      price: extra.price,
      percent_of_materials: extra.percent,
    })),
  };
}

/**
 * The match is exact: "7" or a ref that is null finds nothing, which the callers treat as a
 * missing line.
 */
function lineOf({lines}: ReportEditState, {ref}: ReportCommand): EditedLine | undefined {
  return lines.find(line => refOf(line) === ref);
}

/**
 * Null means that the command says nothing of the quantity; zero is a quantity and stays one.
 */
function qtyOf({qty}: ReportCommand): number | null {
  return qty === null ? null : roundQty(qty);
}

/** The line that the command adds to the report as it stands. */
function extraOf(state: ReportEditState, command: ReportCommand) {
  // A missing or blank name becomes an empty one, for which the planner skips the command.
  const name = command.name?.trim() ?? '';
  const unit = command.unit?.trim() || 'усл';
  const percent = command.percent_of_materials;
  // A share of the materials is one unit at the whole sum, so a quantity or price in the same
  // command is ignored.
  if (percent !== null) {
    return {name, unit, qty: 1, price: shareOfMaterial(materialsBilled(state), percent), percent};
  }
  // Checked after rounding: a missing, zero or negative quantity becomes 1, so -2 at a price of
  // 500 adds one unit at 500.
  const qty = qtyOf(command) ?? 0;
  return {name, unit, qty: qty > 0 ? qty : 1, price: command.price ?? 0};
}

type Planner = (state: ReportEditState, command: ReportCommand) => Omit<PlannedCommand, 'command'>;

/**
 * Keyed by the op, so a new kind of command doesn't compile until it has a planner here.
 */
const PLANNERS: Record<ReportCommand['op'], Planner> = {
  set_markup({lines}, {section, pct}) {
    if (section === null || pct === null) {
      return {text: 'Наценка', skip: 'не понял раздел или процент'};
    }
    // Counted so that the owner learns before applying how many lines of the section keep their
    // price.
    const own = lines.filter(line => line.kind === section && hasOwnPrice(line)).length;
    // A plus is put before percents above zero, which tells a surcharge from a discount.
    const percent = `${pct > 0 ? '+' : ''}${qtyWithUnit(pct, '%')}`;
    const note = own > 0 ? ` (строки со своей ценой - ${own} - не изменятся)` : '';
    return {text: `Наценка на ${SECTION_WORD[section]}: ${percent}${note}`};
  },

  add_extra(state, command) {
    const {name, unit, qty, price} = extraOf(state, command);
    if (!name) return {text: 'Добавить строку', skip: 'нет названия'};
    const percent = command.percent_of_materials;
    // The share is marked as approximate because it comes from the state before the plan; applying
    // works it out again after the earlier commands, which may have changed the materials.
    const charge =
      percent === null
        ? `${qtyWithUnit(qty, unit)} ×`
        : `${qtyWithUnit(percent, '%')} от материалов ≈`;
    return {text: `Добавить «${name}»: ${charge} ${formatRub(price)}`};
  },

  set_line(state, command) {
    const line = lineOf(state, command);
    if (!line) return NO_LINE;
    const qty = qtyOf(command);
    // Names just the parts that the command sets; a null quantity or price stays as it is on the
    // line.
    const changes = [
      ...(qty === null ? [] : [qtyWithUnit(qty, line.unit)]),
      ...(command.price === null ? [] : [`по ${formatRub(command.price)}`]),
    ];
    const text = `«${lineTitle(line)}»: ${changes.join(', ')}`;
    // The document would leave such a line out while the debt counts it.
    return qty !== null && qty < 0 ? {text, skip: 'количество меньше нуля'} : {text};
  },

  remove_line(state, command) {
    const line = lineOf(state, command);
    if (!line) return NO_LINE;
    const text = `Убрать «${lineTitle(line)}»`;
    // A line tied to write-offs is refused here, and the reason sends the owner to the button on
    // the line, which returns the material to stock.
    if (line.writeoff_ids?.length) {
      const skip = 'материал списан со склада - уберите кнопкой на строке, он вернётся на склад';
      return {text, skip};
    }
    // For a line with an actual quantity that isn't from stock, the owner is told that the record
    // outlives the line.
    return {text: line.qty_fact > 0 && !line.stock ? `${text} из отчёта (факт останется)` : text};
  },

  include_materials: (_state, {on}) => ({
    text: on ? 'Включить материалы по факту' : 'Выключить материалы по факту',
  }),
};

/**
 * Commands don't see each other here, unlike in applyCommands: two removals of one line both read
 * as possible, and the second then changes nothing.
 */
export function planCommands(
  state: ReportEditState,
  commands: readonly ReportCommand[],
): PlannedCommand[] {
  return commands.map(command => ({command, ...PLANNERS[command.op](state, command)}));
}

/**
 * Keeps the order of the plan, on which the result of applying depends.
 */
export function applicable(plan: readonly PlannedCommand[]): PlannedCommand[] {
  return plan.filter(({skip}) => !skip);
}

export function plannedText({text, skip}: PlannedCommand): string {
  return skip ? `${text} - ${skip}` : text;
}

/** Each command sees what the earlier ones did. Raises for sums that the books couldn't hold. */
export function applyCommands(
  {lines, markup, includeMaterials}: ReportEditState,
  plan: readonly PlannedCommand[],
  newUid: () => number,
  rooms: readonly string[],
): ReportEditState {
  const result = applicable(plan).reduce<ReportEditState>(
    (state, {command}) => ({...state, ...changeBy(state, command, newUid, rooms)}),
    {lines, markup, includeMaterials},
  );
  // Called for its exception alone. It checks the lines after the last command, so a sum that is
  // too large midway and lowered later doesn't raise.
  totalToStore(result.lines.map(line => ({qty: line.qty_billed, price: line.price_billed})));
  return result;
}

/**
 * Returns just the fields that change, to be laid over the state; an empty object leaves it as it
 * was.
 */
function changeBy(
  state: ReportEditState,
  command: ReportCommand,
  newUid: () => number,
  rooms: readonly string[],
): Partial<ReportEditState> {
  const {lines, markup} = state;
  // An earlier command may have removed it.
  const line = lineOf(state, command);
  switch (command.op) {
    case 'set_markup': {
      const {section, pct} = command;
      if (section === null || pct === null) return {};
      // The percent and the lines are changed together; the markup of the other section is kept.
      return {markup: {...markup, [section]: pct}, lines: applySectionMarkup(lines, section, pct)};
    }
    case 'add_extra': {
      const {name, unit, qty, price, percent} = extraOf(state, command);
      const added = inRoom(extraLine(name, unit, qty, price, percent), roomNamed(name, rooms));
      return {lines: [...lines, {...added, uid: newUid()}]};
    }
    case 'set_line':
      return line ? {lines: replaceLine(lines, changedLine(line, command))} : {};
    case 'remove_line':
      return line ? {lines: leaveOut(lines, line)} : {};
    case 'include_materials':
      // A null counts as off, as it does in the planned text.
      return {includeMaterials: command.on === true};
  }
}

/**
 * The price goes first and the quantity is set on the result, so a command with both keeps both.
 * The line is marked as adjusted here for a quantity, zero included, and not for a price alone.
 */
function changedLine(line: EditedLine, command: ReportCommand): EditedLine {
  const priced = command.price === null ? line : overrideLinePrice(line, command.price);
  const qty_billed = qtyOf(command);
  return qty_billed === null ? priced : markAdjusted({...priced, qty_billed});
}
