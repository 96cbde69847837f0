/*
 * Puts together the screen of one report, or shows the crew's view instead for a shared object.
 * The desk holds the session; database checks and surroundings are gathered around it, and
 * reportView turns them into plain blocks that the cards draw. Changes go back as events through
 * desk.tell, and the next session is drawn the same way. Sending and saving first pass a check of
 * the editor's panels. Rows that may be many go to the long list as separate items, with the
 * sending section after them.
 */
import {Stack} from 'expo-router';
import type {ComponentType} from 'react';
import {useMemo, useState, useSyncExternalStore} from 'react';
import {seedDeps} from '#/db/app-db';
import {isPriceOfWork, toIsoDate} from '#/domain';
import {isBrigadeObject} from '#/ledger/crews/links';
import {useOnline} from '#/platform/network';
import {listTemplates} from '#/reports/blanks/templates';
import {applyVoice} from '#/reports/commands/apply-voice';
import {CommandCard, ReportVoiceCommands} from '#/reports/commands/ReportVoiceCommands';
import {requireAdded, usePanels} from '#/reports/editor/editor-context';
import {editorRows, ReportEditor} from '#/reports/editor/ReportEditor';
import {isLinkUnderWay, onLinksUnderWay} from '#/reports/sending/links-under-way';
import {reportSplitZones} from '#/reports/records/records';
import type {ReportDesk} from '#/reports/session/task-runner';
import {reportSurroundings} from '#/reports/session/task-runner';
import type {ReportSession} from '#/reports/session/transitions';
import {introText, reportPeriod} from '#/reports/session/transitions';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Choice} from '#/ui/kit/Choice';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Fab} from '#/ui/kit/Fab';
import {LongScreen} from '#/ui/kit/LongScreen';
import {SpacedRow} from '#/ui/kit/SpacedRow';
import {Toggle} from '#/ui/kit/Toggle';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {AcceptSheet} from './AcceptSheet';
import {contentsRows} from './contents-rows';
import {CustomerTextCard} from './CustomerTextCard';
import {reportChecks} from './data-checks';
import {DriftCard} from './DriftCard';
import {HeadCard} from './HeadCard';
import type {Unbilled} from './LyingCard';
import {LyingCard} from './LyingCard';
import {PeriodCard} from './PeriodCard';
import {SendSection} from './SendSection';
import type {ReportView} from './shown-blocks';
import {reportView} from './shown-blocks';
import {useReportActions} from './useReportActions';
import {asksForEdits, useReportDesk} from './useReportDesk';
import {useUnbilled} from './useUnbilled';

type ReportScreenProps = {objectId: string; id: string};

/** What stands in the editor's place on an object that an owner shares with the user's crew. */
type CrewView = {crewView: ComponentType<ReportScreenProps>};

const EDIT_MODES = [
  {value: 'hand', label: 'Руками'},
  {value: 'voice', label: 'Голосом'},
] as const;
type EditMode = (typeof EDIT_MODES)[number]['value'];

/** One customer's bill: checked, changed, sent, accepted and paid. */
export function ReportScreen({objectId, id, crewView}: ReportScreenProps & CrewView) {
  // The key remounts the screen when the id changes, so that the mode, the panels and an open
  // sheet of one report do not pass to the next.
  const View = isBrigadeObject(useWorkspaceDb(), objectId) ? crewView : OrdinaryReportScreen;
  return <View key={id} objectId={objectId} id={id} />;
}

function OrdinaryReportScreen({objectId, id}: ReportScreenProps) {
  const db = useWorkspaceDb();
  const [desk, session] = useReportDesk(objectId, id);
  const {appAlert: ask} = useWorkspaceActions();
  const online = useOnline();
  // Links in the making are tracked outside React, so the screen subscribes to them and draws
  // itself again when this report's link starts or ends.
  const linking = useSyncExternalStore(onLinksUnderWay, () => isLinkUnderWay(db, id));
  // Read once per mount; templates added later appear when the screen is opened again.
  const [templates] = useState(() => listTemplates(db));
  const [mode, setMode] = useState<EditMode>('hand');
  const today = toIsoDate(new Date());
  const {head, lines, markup, includeMaterials, resetKey} = session;
  const period = reportPeriod(session, today);
  // A work line with nothing billed does not count: when the only work has qty_billed 0, this is
  // false, and reportChecks leaves out its note on a price that was billed before the work began.
  const billsWork = lines.some(line => line.kind === 'work' && line.qty_billed > 0);
  // Without a period there is nothing to check, so the list stays empty. The flag billsWork stands
  // in the dependencies instead of the lines, so an edited quantity that leaves it unchanged does
  // not by itself ask the database again.
  const [checks] = useDbQuery(
    () => (period ? reportChecks(db, objectId, period, today, billsWork) : []),
    [db, objectId, period, today, billsWork],
  );
  const hasRoomPrice = lines.some(isPriceOfWork);
  const around = useMemo(
    () => reportSurroundings(db, head, period, hasRoomPrice),
    [db, head, period, hasRoomPrice],
  );
  const {send, act, remove, openReport, sheet, closeSheet} = useReportActions(desk, id);
  const {unbilled, rooms} = useUnbilled(desk, {objectId, period, around});
  // The panels, the voice commands and the editor's rows share resetKey, so that a reset of the
  // session reaches all three together.
  const panels = usePanels(resetKey);

  const view = reportView(session, around, checks, today, {online, linking, templates});
  // The hooks stand above this return, since React needs the same hooks in the same order on every
  // render.
  if ('empty' in view) return <EmptyScreen {...view.empty} />;
  const {floating, link} = view.send;
  // Fails when requireAdded does not accept the state of the editor's panels; sending and saving
  // then stop before they reach the desk.
  const isWhole = () => attempt(() => requireAdded(panels));
  // The tiles, the blanks, the floating button and the link button all send through here, so the
  // check of the panels holds for each of them.
  const sendWhole: typeof send = (format, blank) => {
    if (isWhole()) send(format, blank);
  };
  // The order matters: press is asked after the panels have passed, so a refused save does not
  // count as a press. The drift card and the sending section share this handler.
  const saveEdits = () => {
    if (isWhole() && desk.press()) desk.tell({type: 'editsKept'});
  };
  return (
    <>
      <Stack.Screen options={{title: view.title}} />
      <ReportEditor
        objectId={objectId}
        period={period}
        zones={reportSplitZones(head)}
        lines={lines}
        markup={markup}
        includeMaterials={includeMaterials}
        onLines={edited => desk.tell({type: 'linesEdited', lines: edited})}
        onMarkup={(section, percent) => desk.tell({type: 'markupPicked', section, percent})}
        onIncludeMaterials={on => desk.tell({type: 'materialsSwitched', on})}
        panels={panels}
        asksForPanels={!asksForEdits(session)}
      >
        <ReportVoiceCommands
          state={desk.session}
          onApply={commands =>
            attempt(() => applyVoice(db, {objectId, desk, ask, rooms}, commands, seedDeps))
          }
          online={online}
          resetKey={resetKey}
          open={view.canEdit && mode === 'voice'}
        >
          <LongScreen
            bottom={link ? 'stackFab2' : floating ? 'stackFab' : undefined}
            rows={[
              ...reportRows(view, session, desk, {unbilled, rooms, mode, setMode}),
              // Not the list's foot, which would stand under the first lines until all are drawn.
              <SpacedRow key="send">
                <CustomerTextCard desk={desk} text={introText(session)} canSumUp={view.canSumUp} />
                <SendSection send={view.send} onSend={sendWhole} onSaveEdits={saveEdits} />
                {view.canDelete && (
                  <Button title="Удалить черновик" icon="trash-2" kind="danger" onPress={remove} />
                )}
              </SpacedRow>,
            ]}
          >
            <HeadCard objectId={objectId} view={view.head} onAction={action => act(action, view)} />
            {view.drift && <DriftCard drift={view.drift} onSave={saveEdits} />}
            {view.period && (
              <PeriodCard
                session={session}
                today={today}
                {...view.period}
                onOpen={openReport}
                onType={dates => desk.tell({type: 'datesTyped', ...dates})}
              />
            )}
          </LongScreen>
        </ReportVoiceCommands>
      </ReportEditor>
      {floating && (
        <Fab
          inStack
          title={floating.title}
          main={{
            icon: floating.icon,
            label: floating.label,
            onPress: () => sendWhole(floating.format),
          }}
          extra={
            link
              ? {icon: link.icon, label: 'Ссылка заказчику', onPress: () => sendWhole(link.format)}
              : undefined
          }
        />
      )}
      {sheet && (
        <AcceptSheet
          {...sheet}
          onClose={closeSheet}
          onAccept={date => {
            // Closing first takes the sheet away before the report changes. sheet is still the
            // value from this render, so its accept can be called after closeSheet.
            closeSheet();
            sheet.accept(date);
          }}
        />
      )}
    </>
  );
}

/** What may grow with the work of the period. */
function reportRows(
  {contents, zones, canEdit}: ReportView,
  session: ReportSession,
  desk: ReportDesk,
  {
    unbilled,
    rooms,
    mode,
    setMode,
  }: {
    /**
     * Each text becomes a React key, so two entries must not read the same.
     */
    unbilled: readonly Unbilled[];
    rooms: readonly string[];
    mode: EditMode;
    setMode: (mode: EditMode) => void;
  },
) {
  // The order is that of the screen: contents, unbilled things, the choice of mode, zones, and the
  // editable lines last. In voice mode those lines are left out, and the command card stands under
  // the choice instead.
  return [
    ...(contents ? contentsRows(contents) : []),
    ...unbilled.map(found => (
      <SpacedRow key={found.text}>
        <LyingCard {...found} />
      </SpacedRow>
    )),
    ...(canEdit
      ? [
          <SpacedRow key="mode">
            <Choice options={EDIT_MODES} value={mode} onChange={setMode} />
            {mode === 'voice' && <CommandCard />}
          </SpacedRow>,
        ]
      : []),
    ...(zones
      ? [
          <SpacedRow key="zones">
            <Card>
              <Toggle
                label="Разбить по зонам"
                hint="подзаголовок и итог по каждой зоне (примечание к выработке: «1-й этаж», «2-й этаж»)"
                value={zones.on}
                onChange={on => desk.tell({type: 'zonesSwitched', on})}
              />
            </Card>
          </SpacedRow>,
        ]
      : []),
    ...(canEdit && mode === 'hand' ? editorRows(session, session.resetKey, rooms) : []),
  ];
}
