/*
 * Lists the workspace's blanks and lets the user rename, replace or delete them, or upload a new
 * one. A tap on a blank opens a menu: renaming opens a form below the list, replacing goes to the
 * upload route with the blank's id, and deleting asks once more. Writes run inside attempt, and
 * what follows a write happens only when it succeeded. The only local state is the name being
 * edited.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {deleteFile} from '#/platform/kept-files';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {useScreenRefresh} from '#/ui/hooks/useScreenRefresh';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Fab} from '#/ui/kit/Fab';
import {Field} from '#/ui/kit/Field';
import {ListItem} from '#/ui/kit/ListItem';
import {Screen} from '#/ui/kit/Screen';
import {Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Template} from './templates';
import {deleteTemplate, listTemplates, renameTemplate} from './templates';

type Renaming = Pick<Template, 'id' | 'name'>;

const openUpload = (params: {replaceId?: string} = {}) =>
  router.push({pathname: '/template/new', params});

export function TemplatesScreen() {
  const db = useWorkspaceDb();
  const [templates] = useDbQuery(() => listTemplates(db), [db]);
  const refresh = useScreenRefresh();
  // A copy of the name as it is typed, so the list keeps showing the stored name until it is
  // saved. Null means that no form is shown.
  const [renaming, setRenaming] = useState<Renaming | null>(null);

  function rename({id, name}: Renaming): void {
    // On a failure, such as a name of spaces only, the form stays open with what was typed.
    if (!attempt(() => renameTemplate(db, id, name, seedDeps))) return;
    setRenaming(null);
  }

  function remove({id, source_file_uri}: Template): void {
    if (!attempt(() => deleteTemplate(db, id, seedDeps))) return;
    // deleteTemplate leaves the file to its caller. The row goes first: if it can't be deleted,
    // the blank is still listed and still has its file.
    deleteFile(source_file_uri);
    // A form left open for this blank would offer to rename something that is no longer in the
    // list.
    if (renaming?.id === id) setRenaming(null);
  }

  function offerActions(template: Template): void {
    const {id, name} = template;
    const confirmRemoval = () =>
      appAlert('Удалить бланк?', name, [
        {text: 'Отмена', style: 'cancel'},
        {text: 'Удалить', style: 'destructive', onPress: () => remove(template)},
      ]);
    appAlert(
      name,
      undefined,
      [
        {text: 'Переименовать', onPress: () => setRenaming({id, name})},
        {text: 'Заменить бланк', onPress: () => openUpload({replaceId: id})},
        {text: 'Удалить', style: 'destructive', onPress: confirmRemoval},
      ],
      {cancelable: true},
    );
  }

  // The form is keyed by the blank's id, so choosing another blank mounts a fresh field that takes
  // the focus again, while typing keeps the same one.
  return (
    <>
      <Screen bottom="stackFab" onRefresh={refresh}>
        <Muted>
          Стандартный PDF и Excel есть всегда. Здесь - бланки ваших заказчиков: отчёт ляжет в их
          форму.
        </Muted>
        {templates.length > 0 && <Muted>Тап - переименовать, заменить или удалить.</Muted>}
        <Card>
          {templates.length === 0 && <Muted>Своих бланков пока нет.</Muted>}
          {templates.map(template => (
            <ListItem
              key={template.id}
              title={template.name}
              onPress={() => offerActions(template)}
            />
          ))}
        </Card>
        {renaming && (
          <Card key={renaming.id}>
            <Field
              label="Новое название"
              autoFocus
              value={renaming.name}
              onChangeText={name => setRenaming({...renaming, name})}
            />
            <Button title="Сохранить название" onPress={() => rename(renaming)} />
            <Button title="Отмена" kind="secondary" onPress={() => setRenaming(null)} />
          </Card>
        )}
      </Screen>
      <Fab inStack main={{icon: 'plus', label: 'Загрузить бланк', onPress: () => openUpload()}} />
    </>
  );
}
