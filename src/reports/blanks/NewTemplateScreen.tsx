/*
 * Leads through picking a spreadsheet, having it mapped, previewing it and saving it as a
 * template, either new or in place of an existing one. The steps and their state live in one
 * `TemplateUpload` object, which the hook builds with the database, server and file functions it
 * needs. The screen subscribes to that object, draws each step from its state and sends every
 * press back to its methods. Saving and cancelling both go through `finish`, which is given the
 * way back to the template list.
 */
import {useEffect, useState, useSyncExternalStore} from 'react';
import {seedDeps} from '#/db/app-db';
import {pickDocuments} from '#/platform/document-picker';
import {deleteFile, keepFile} from '#/platform/kept-files';
import {useOnline} from '#/platform/network';
import {shareCustomXlsx} from '#/reports/documents/report-workbooks';
import {useWorkspaceClient} from '#/server/clients';
import type {TemplateMapResult} from '#/server/formats/reports';
import {showError} from '#/ui/errors/show-error';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {leave} from '#/ui/navigation/leave';
import {usePalette} from '#/ui/theme';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import {mappingView} from './mapping-view';
import {canSave, TemplateUpload} from './template-upload';
import {listTemplates} from './templates';

/**
 * `replaceId` counts only at the first render: the upload is built once, and a later change of the
 * id doesn't reach it.
 */
function useTemplateUpload(replaceId: string | undefined): TemplateUpload {
  const db = useWorkspaceDb();
  const client = useWorkspaceClient();
  const {appAlert} = useWorkspaceActions();
  // The initializer keeps one upload for the life of the screen. Built anew on a render, it would
  // lose the picked file and its mapping.
  const [upload] = useState(() => {
    // An id that isn't in the list gives null, the same as no id at all, and the screen then asks
    // for a name as for a new template.
    const replaced = listTemplates(db).find(({id}) => id === replaceId) ?? null;
    return new TemplateUpload(db, replaced, seedDeps, {
      pickDocuments,
      keepFile,
      deleteFile,
      // `client()` is called for each request, not once when the upload is built.
      templateMap: file => client().templateMap(file),
      shareCustomXlsx,
      tell: appAlert,
      showError,
    });
  });
  // Covers leaving by any way, not just the cancel button. After that button `close` runs a second
  // time here, so it has to bear being repeated.
  useEffect(() => () => upload.close(), [upload]);
  return upload;
}

/** A customer's spreadsheet is picked, mapped by the server, tried out and saved. */
export function NewTemplateScreen({replaceId}: {replaceId?: string}) {
  const upload = useTemplateUpload(replaceId);
  // Both methods are passed without their object, so they must work unbound. `state` must also
  // return the same reference until something changes, otherwise React would keep rendering again.
  const state = useSyncExternalStore(upload.subscribe, upload.state);
  const online = useOnline();
  // The argument is the name of the upload's method, so one `finish` serves both saving and
  // cancelling, with the same way out.
  const finish = useSave(
    (how: 'save' | 'close') => upload[how](),
    () => leave('/settings/templates'),
  );
  // Depends on the proposal alone: a file that is picked but not yet mapped doesn't turn the
  // question on.
  useLossQuestion(state.proposal !== null);
  const {replaced} = upload;
  // `busy` is null at rest and otherwise the words for the running step, which the buttons for
  // mapping and preview show in place of their titles.
  const {file, name, proposal, previewed, busy} = state;
  // Holds back mapping and preview, which need the server. Picking a file looks at `busy` alone,
  // so it works offline.
  const cannotAsk = busy !== null || !online;
  // Serves both the first mapping and the repeated one, which is offered once a proposal is there.
  const map = () => void upload.map();
  const save = () => {
    // A step may have begun since the button was drawn.
    if (canSave(upload.state())) finish('save');
  };
  return (
    <Screen>
      <Muted>
        Загрузите бланк, по которому заказчик или прораб принимает работы. Ассистент один раз
        разметит, куда что писать, - дальше отчёт заполняется сам.
      </Muted>
      <Button
        title={file ? `Файл: ${file.name}` : 'Выбрать .xlsx'}
        icon="paperclip"
        kind={file ? 'secondary' : 'primary'}
        disabled={busy !== null}
        onPress={() => void upload.pick()}
      />
      {replaced && (
        <Muted>
          Замена бланка «{replaced.name}»: загрузите новый файл - разметку сделаю заново.
        </Muted>
      )}
      {file && !replaced && (
        <Field
          label="Название шаблона"
          placeholder="например, акт для ООО «Ромашка»"
          value={name}
          onChangeText={typed => upload.rename(typed)}
        />
      )}
      {file && !proposal && (
        <Button title={busy ?? 'Разметить бланк'} disabled={cannotAsk} onPress={map} />
      )}
      {file && !online && <Muted>Разметка и превью делаются на сервере - нужна сеть.</Muted>}
      {proposal && (
        <>
          <Proposal proposal={proposal} />
          <Button
            title={busy ?? 'Превью на демо-данных'}
            icon="eye"
            kind={previewed ? 'secondary' : 'primary'}
            disabled={cannotAsk}
            onPress={() => void upload.preview()}
          />
          <Muted>
            Откроется ваш бланк, заполненный примером. Если что-то не на месте - разметьте заново
            или напишите в поддержку.
          </Muted>
          <Button
            title={replaced ? 'Заменить бланк' : 'Сохранить шаблон'}
            disabled={!canSave(state)}
            onPress={save}
          />
          {!previewed && <Muted>Сохранить можно после просмотра превью.</Muted>}
          <Button title="Разметить заново" kind="secondary" disabled={cannotAsk} onPress={map} />
        </>
      )}
      <Button title="Отмена" kind="danger" onPress={() => finish('close')} />
    </Screen>
  );
}

/**
 * Shows what the server proposed before the preview is opened: the rows of the mapping, marked
 * when `doubtful`, and a separate card for its notes, left out when there are none.
 */
function Proposal({proposal}: {proposal: TemplateMapResult}) {
  const {danger} = usePalette();
  const {doubtful, rows} = mappingView(proposal);
  const {notes} = proposal.mapping;
  return (
    <>
      <WarnCard when={doubtful}>
        <Title>Что куда встанет</Title>
        {rows.map((row, index) => (
          <Row key={index} {...row} />
        ))}
      </WarnCard>
      {notes.length > 0 && (
        <Card style={{borderColor: danger}}>
          <Title>Проверьте на превью</Title>
          {notes.map((note, index) => (
            <Warning key={index} text={note} />
          ))}
        </Card>
      )}
    </>
  );
}
