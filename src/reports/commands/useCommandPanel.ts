import {useEffect, useRef, useState} from 'react';
import {appDb} from '#/db/app-db';
import {listExtraChoices} from '#/reports/editor/extras';
import type {ReportEditState} from '#/reports/lines/edited-lines';
import type {TypedOrSpoken} from '#/server/client/model-calls';
import {useWorkspaceClient} from '#/server/clients';
import type {ReportCommand, ReportCommandResult} from '#/server/formats/reports';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {useBusy} from '#/ui/hooks/useBusy';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useVoiceInput} from '#/widgets/voice/useVoiceInput';
import type {PlannedCommand} from './commands';
import {commandContext, planCommands} from './commands';

export interface CommandedReport {
  /** The report as it is now, which may be long after the drawing. */
  state: () => ReportEditState;
  onApply: (commands: readonly ReportCommand[]) => void;
  online: boolean;
  /** Another number means other lines. */
  resetKey: number;
  /** Whether the panel is among the rows of the screen. */
  open: boolean;
}

export type PlannedReply = ReportCommandResult & {plan: PlannedCommand[]};

export type CommandPanel = ReturnType<typeof useCommandPanel>;

/** What was said or typed about a report, from the request to the plan and its application. */
export function useCommandPanel({state, onApply, online, resetKey, open}: CommandedReport) {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const [text, setText] = useState('');
  const [reply, setReply] = useState<PlannedReply | null>(null);
  const [isAsking, run] = useBusy();

  // While the panel is closed, the lines are edited by hand.
  const [basis, setBasis] = useState({resetKey, open});
  if (basis.resetKey !== resetKey || basis.open !== open) {
    setBasis({resetKey, open});
    setReply(null);
  }

  async function ask(input: TypedOrSpoken): Promise<void> {
    const context = commandContext(state(), listExtraChoices(db));
    const result = await client().reportCommand(input, context);
    setReply({...result, plan: planCommands(state(), result.commands)});
  }

  const voice = useVoiceInput(audio => ask({audio}), {
    mayStart: () => requireAiConsent(appDb),
  });
  const {drop} = voice;
  useEffect(() => (open ? drop : undefined), [open, drop]);

  // A second press can come before the plan is gone, and would add its lines again.
  const applied = useRef<PlannedReply>(null);
  return {
    text,
    setText,
    voice,
    online,
    busy: isAsking || voice.busy,
    reply,
    askByText: () => run(() => ask({text: text.trim()})),
    apply: () => {
      if (!reply || applied.current === reply) return;
      applied.current = reply;
      onApply(reply.commands);
      setReply(null);
      setText('');
    },
    cancel: () => setReply(null),
  };
}
