import {Stack} from 'expo-router';
import {useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {requestMemberSync} from '#/team/hosts/team-sync';
import type {Draft} from '#/team/member/drafts/draft-format';
import {getDraft, saveDraft} from '#/team/member/drafts/free-drafts';
import type {MemberObject} from '#/team/member/mirror/member-objects';
import {memberObject} from '#/team/member/mirror/member-objects';
import {draftNames} from '#/team/member/routing/targets';
import {NOTE_MAX, worksOf} from '#/team/member/routing/work-lines';
import {DateField} from '#/ui/dates/DateField';
import {useRuDate} from '#/ui/dates/useRuDate';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import {carriedPhotos} from './attached-files';
import {enteredBody, entryOf, newEntry, removedWorks, typedNumber} from './draft-form';
import {DraftFiles} from './DraftFiles';
import {DraftPurchase} from './DraftPurchase';

/** The parameters of the route. */
export interface MemberDraftParams {
  space?: string;
  object?: string;
  kind?: string;
  /** The draft to edit. */
  id?: string;
  /** A JSON list of the photos taken on the screen before. */
  photos?: string;
}

export function MemberDraftScreen({
  space = '',
  object: objectId = '',
  ...params
}: MemberDraftParams) {
  const db = useWorkspaceDb();
  // Read once: a refresh of the lists must not take away what is being typed.
  const [{object, draft}] = useState(() => ({
    object: memberObject(db, space, objectId),
    draft: params.id ? getDraft(db, params.id) : null,
  }));
  if (!object?.view && !draft) {
    return (
      <EmptyScreen
        title="Объект недоступен"
        hint="Список работ и материалов загрузится при связи."
      />
    );
  }
  return (
    <DraftForm
      target={{space, object_id: objectId}}
      kind={draft?.kind ?? (params.kind === 'work' ? 'work' : 'purchase')}
      object={object}
      draft={draft}
      photos={params.photos}
    />
  );
}

type DraftFormProps = {
  target: {space: string; object_id: string};
  kind: Draft['kind'];
  object: MemberObject | null;
  draft: Draft | null;
  photos?: string;
};

function DraftForm({target, kind, object, draft, photos}: DraftFormProps) {
  const db = useWorkspaceDb();
  const today = toIsoDate(new Date());
  const date = useRuDate(draft?.body.date ?? today);
  const [entry, setEntry] = useState(() =>
    draft ? entryOf(draft) : newEntry(carriedPhotos(photos, seedDeps)),
  );
  const coming = useComingPhotos();
  const isWork = kind === 'work';
  const works = worksOf(object);
  const name = object?.name ?? draft?.body.object_name ?? '';
  const removed = isWork && draft && object?.view ? removedWorks(draft.body.items, works) : [];

  const save = useSave(() => {
    const entered = enteredBody(kind, date.iso, entry, works);
    const body = {...entered, ...(object ? draftNames(object) : {object_name: name})};
    saveDraft(db, {id: draft?.id, ...target, kind, body}, seedDeps);
    draft?.body.files.forEach(({uri}) => deleteUnusedPhoto(db, uri));
    requestMemberSync();
  });

  return (
    <Screen>
      <Stack.Screen options={{title: isWork ? 'Работы для бригады' : 'Закупка для бригады'}} />
      <Card>
        <Title>{name}</Title>
        <DateField label="Дата" state={date} max={today} />
      </Card>
      {removed.length > 0 && (
        <Card>
          <Body danger>
            {`Владелец убрал с объекта: ${removed.join(', ')}. Эти строки не сохранятся.`}
          </Body>
        </Card>
      )}
      {isWork ? (
        <Card>
          <Title>Объём</Title>
          {works.map(work => (
            <Field
              key={work.id}
              label={`${work.name}, ${work.unit}`}
              value={entry.volumes[work.id] ?? ''}
              onChangeText={typed =>
                setEntry(old => ({...old, volumes: {...old.volumes, [work.id]: typed}}))
              }
              parse={typedNumber}
              calc
            />
          ))}
        </Card>
      ) : (
        <>
          <DraftPurchase
            entry={entry}
            materials={object?.view?.materials ?? []}
            change={setEntry}
          />
          <DraftFiles
            files={entry.files}
            coming={coming}
            change={edit => setEntry(old => ({...old, files: edit(old.files)}))}
          />
        </>
      )}
      <Field
        label="Примечание"
        value={entry.note}
        onChangeText={note => setEntry(old => ({...old, note}))}
        maxLength={NOTE_MAX}
      />
      <Button {...coming.hold({title: 'Сохранить и отправить'})} onPress={save} />
      <Muted>
        Без связи запись сохранится на телефоне и уйдёт владельцу, когда связь появится.
      </Muted>
    </Screen>
  );
}
