/*
 * Supplies what the rows of the report editor share, and builds those rows. `ReportEditor` puts an
 * unchanging `now()` into context, through which handlers reach the newest state and callbacks.
 * `editorRows` returns a flat array rather than one component, so the list of the screen can mount
 * each row by itself. The rows must be rendered inside `ReportEditor`, as they take their context
 * from it.
 */
import type {ReactElement, ReactNode} from 'react';
import {useLayoutEffect, useMemo, useRef} from 'react';
import type {EditedLine, ReportEditState} from '#/reports/lines/edited-lines';
import {Card} from '#/ui/kit/Card';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Muted, Title} from '#/ui/kit/Text';
import {Toggle} from '#/ui/kit/Toggle';
import {AddExtra} from './AddExtra';
import {AddStock} from './AddStock';
import {AddWork} from './AddWork';
import type {Editing, Editor} from './editor-context';
import {EditorContext, useEditor} from './editor-context';
import {editorView} from './editor-view';
import {LineCard} from './LineCard';
import {MarkupChips} from './MarkupChips';
import {Totals} from './Totals';

interface ReportEditorProps extends Editing, Omit<Editor, 'now'> {
  /** Holds the editor's rows. */
  children: ReactNode;
}

/**
 * Shapes the lines of a report by hand. Its rows stand among those of the screen and are drawn only
 * while they are near, for a busy month has hundreds; what they share stays here.
 */
export function ReportEditor({panels, asksForPanels, children, ...editing}: ReportEditorProps) {
  // Holds the props of the last committed render. Handlers read them through `now()`, so even one
  // made several renders ago sees current lines.
  const latest = useRef(editing);
  // A layout effect runs right after the commit and before the screen is painted, so no press can
  // come between the new rows and the old values.
  useLayoutEffect(() => {
    latest.current = editing;
  });
  // The value changes only with `panels` or `asksForPanels`. If it held the lines themselves, each
  // keystroke would redraw every row that uses the context.
  const editor = useMemo(
    () => ({now: () => latest.current, panels, asksForPanels}),
    [panels, asksForPanels],
  );
  return <EditorContext value={editor}>{children}</EditorContext>;
}

/** The rows of the editor, for the list of the screen inside a `ReportEditor`. */
export function editorRows(
  state: ReportEditState,
  resetKey: number,
  rooms: readonly string[],
): ReactElement[] {
  const {markup, includeMaterials} = state;
  const view = editorView(state);
  // The uid as key lets a card keep its typed texts when lines are added or removed around it.
  // Only extras are given rooms; the other cards fall back to an empty list.
  const cards = (lines: readonly EditedLine[], percent: number, ownRooms?: typeof rooms) =>
    lines.map(line => (
      <SpacedRow key={line.uid}>
        <LineCard line={line} percent={percent} rooms={ownRooms} />
      </SpacedRow>
    ));
  // A new `resetKey` changes the key and so mounts the part anew, which drops its local state,
  // such as an open field for an own markup. Line cards are not affected, as their keys hold the
  // uid alone.
  const part = (name: string, content: ReactElement) => (
    <SpacedRow key={`${name} ${resetKey}`}>{content}</SpacedRow>
  );
  // Each section head is followed by its cards and then by its panel for adding. Extras are passed
  // 0 percent, since they carry no markup.
  return [
    part(
      'works',
      <Section title="Работы">
        <MarkupChips section="work" percent={markup.work} />
      </Section>,
    ),
    ...cards(view.works, markup.work),
    part('add work', <AddWork />),
    part(
      'materials',
      <Section title="Материалы">
        {view.hasUsedMaterial ? (
          <IncludeMaterials on={includeMaterials} hint={view.materialHint} />
        ) : (
          <Muted>{view.materialHint}</Muted>
        )}
        <MarkupChips section="material" percent={markup.material} />
      </Section>,
    ),
    ...cards(view.materials, markup.material),
    part('add material', <AddStock />),
    part(
      'extras',
      <Section title="Сверх учёта">
        <Muted>Разгрузка, доставка, выезд - в факте их нет, в маржу идут как выручка.</Muted>
      </Section>,
    ),
    ...cards(view.extras, 0, rooms),
    part('add extra', <AddExtra materialsBilled={view.materialsBilled} rooms={rooms} />),
    part('totals', <Totals rows={view.totals} />),
  ];
}

/** What holds for a whole part of the report; its lines follow. */
function Section({title, children}: {title: string; children: ReactNode}) {
  return (
    <Card>
      <Title>{title}</Title>
      {children}
    </Card>
  );
}

/**
 * A component of its own because it needs the context, which `editorRows`, a plain function,
 * cannot read with a hook.
 */
function IncludeMaterials({on, hint}: {on: boolean; hint: string}) {
  const {now} = useEditor();
  return (
    <Toggle
      label="Включить материалы по факту"
      hint={hint}
      value={on}
      onChange={next => now().onIncludeMaterials(next)}
    />
  );
}
