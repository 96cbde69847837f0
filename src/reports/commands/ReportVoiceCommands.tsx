/*
 * Lets the owner change a report by voice or text, showing the plan before anything is applied.
 * ReportVoiceCommands runs the panel hook and shares its result through a context; CommandCard
 * reads it from there, however deep in the list it is drawn. Speech or text leads to a reply, the
 * reply is shown as a plan, and the owner applies or cancels it.
 */
import type {ReactNode} from 'react';
import {createContext, useContext} from 'react';
import {DomainError} from '#/db/domain-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, IconText, Muted, Title} from '#/ui/kit/Text';
import {VoiceMeter} from '#/widgets/voice/VoiceMeter';
import {applicable, plannedText} from './commands';
import type {CommandedReport, CommandPanel, PlannedReply} from './useCommandPanel';
import {useCommandPanel} from './useCommandPanel';

/**
 * Null stands for no provider above, which CommandCard turns into an error.
 */
const PanelContext = createContext<CommandPanel | null>(null);

/**
 * Changes a report by what the owner says or types. Its card is a row of a long list and is drawn
 * only while it is near; the text, the recording and the plan stay here.
 */
export function ReportVoiceCommands({
  children,
  ...report
}: CommandedReport & {children: ReactNode}) {
  // The hook has to run here and not in the card: a list row can unmount when scrolled away, and
  // its state would go with it.
  return <PanelContext value={useCommandPanel(report)}>{children}</PanelContext>;
}

/** For the list of the screen inside a `ReportVoiceCommands`. */
export function CommandCard() {
  const panel = useContext(PanelContext);
  if (!panel) throw new DomainError('Команды отчёта даются внутри ReportVoiceCommands');
  const {text, voice, online, busy, reply} = panel;
  // While recording, busy doesn't disable the voice button, since the same button ends the
  // recording. The text button appears only for text that isn't just spaces, and both need a
  // connection. A plan is drawn as long as there is a reply.
  return (
    <Card>
      <Title>Голосом</Title>
      <Muted>
        «Накинь десять процентов на материалы, добавь разгрузку три тысячи, розетки по шестьсот».
        Сначала покажу, что сделаю.
      </Muted>
      <Button
        title={voice.recording ? 'Готово - разобрать' : 'Сказать'}
        icon={voice.recording ? 'square' : 'mic'}
        disabled={!online || (busy && !voice.recording)}
        onPress={voice.toggle}
      />
      <VoiceMeter recorder={voice.recorder} recording={voice.recording} busy={busy} />
      <Field
        label="или текстом"
        placeholder="наценка на работы 15 %"
        value={text}
        onChangeText={panel.setText}
      />
      {text.trim() !== '' && (
        <Button
          title="Разобрать"
          kind="secondary"
          disabled={busy || !online}
          onPress={panel.askByText}
        />
      )}
      {!online && <Muted>Нужен интернет.</Muted>}
      {reply && <Plan reply={reply} onApply={panel.apply} onCancel={panel.cancel} />}
    </Card>
  );
}

type PlanProps = {reply: PlannedReply; onApply: () => void; onCancel: () => void};

/**
 * Shows skipped commands too, marked and with their reason, so the owner sees what won't happen
 * before agreeing to the rest.
 */
function Plan({reply: {transcript, plan, warnings}, onApply, onCancel}: PlanProps) {
  // Counts only what would take effect: three commands with one skipped give «Применить (2)». With
  // none left the apply button is gone and only cancelling remains.
  const count = applicable(plan).length;
  return (
    <>
      {transcript !== '' && <Muted>Услышал: «{transcript}»</Muted>}
      {plan.length === 0 && (
        <Body>Не понял, что поменять. Скажите иначе или поправьте строки руками.</Body>
      )}
      {plan.map((planned, index) => (
        <IconText
          key={index}
          icon={planned.skip ? 'circle-x' : 'dot'}
          tone={planned.skip ? 'warn' : 'default'}
        >
          {plannedText(planned)}
        </IconText>
      ))}
      {warnings.map((warning, index) => (
        <Muted key={index}>{warning}</Muted>
      ))}
      {count > 0 && <Button title={`Применить (${count})`} onPress={onApply} />}
      <Button title="Отмена" kind="secondary" onPress={onCancel} />
    </>
  );
}
