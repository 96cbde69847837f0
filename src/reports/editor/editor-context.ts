import {createContext, useContext, useState} from 'react';
import {DomainError} from '#/db/domain-error';
import type {Period} from '#/domain';
import type {EditedLine, ReportEditState} from '#/reports/lines/edited-lines';
import type {MarkupSection} from '#/ledger/bills/markup';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';

type Lines = readonly EditedLine[];

/** The report that is edited, and who takes the changes. */
export interface Editing extends ReportEditState {
  objectId: string;
  /** None while the dates of the report give none; there is nothing to edit then. */
  period: Period | null;
  /** Whether the work is split by zones. */
  zones: boolean;
  onLines: (lines: Lines) => void;
  onMarkup: (section: MarkupSection, percent: number) => void;
  onIncludeMaterials: (on: boolean) => void;
}

interface Panel {
  state: object;
  /** The line that stands there ready or half typed, and is no part of the report yet. */
  waiting: string | null;
}

/** What is typed into the panels, which aren't drawn while they are far away. */
type Panels = Map<string, Panel>;

export interface Editor {
  /** As it is at the moment of a press or an answer, which may be long after the drawing. */
  now: () => Editing;
  panels: Panels;
  /** Whether the way out asks about a line that waits in a panel, and not about the edits as a whole. */
  asksForPanels: boolean;
}

export const EditorContext = createContext<Editor | null>(null);

export function useEditor(): Editor {
  const editor = useContext(EditorContext);
  if (!editor) throw new DomainError('Строки отчёта правятся внутри ReportEditor');
  return editor;
}

export function useLineChange(): (change: (lines: Lines) => Lines) => void {
  const {now} = useEditor();
  return change => now().onLines(change(now().lines));
}

/** The panels of a report. Another number empties them. */
export function usePanels(resetKey: number): Panels {
  const open = () => ({resetKey, panels: new Map() as Panels});
  const [editor, setEditor] = useState(open);
  if (editor.resetKey !== resetKey) setEditor(open());
  return editor.panels;
}

/** The customer would get the report without the line. */
export function requireAdded(panels: Panels): void {
  const waiting = [...panels.values()].find(panel => panel.waiting !== null)?.waiting;
  if (!waiting) return;
  throw new DomainError(`«${waiting}» ещё не в отчёте: добавьте эту строку или закройте её`);
}

/** The state of a panel, which lasts as long as the editor. `waitingIn` names the line typed there. */
export function usePanel<State extends object>(
  name: string,
  start: State,
  waitingIn: (state: State) => string | null,
): [State, (changed: Partial<State>) => void] {
  const {panels, asksForPanels} = useEditor();
  const latest = () => (panels.get(name)?.state as State | undefined) ?? start;
  const [state, setState] = useState(latest);
  useLossQuestion(asksForPanels && waitingIn(state) !== null);
  const change = (changed: Partial<State>) => {
    const next = {...latest(), ...changed};
    panels.set(name, {state: next, waiting: waitingIn(next)});
    setState(next);
  };
  return [state, change];
}
