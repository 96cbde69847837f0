/*
 * Lets a member enter or edit one record of work or a purchase for an owner. `readDraftForm` turns
 * the route's parameters into the opened object, the draft and the typed fields; when it yields no
 * form, an empty screen explains why. `DraftForm` keeps the typed text in that form. On save the
 * text becomes a body through `enteredBody`, is stored as a draft on the phone, and then a sync is
 * requested. Volumes belong to work, while purchase lines and files belong to a purchase, so the
 * form shows one group or the other.
 */
import {Stack} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {toIsoDate} from '#/domain';
import {requestMemberSync} from '#/team/hosts/team-sync';
import type {Draft} from '#/team/member/drafts/draft-format';
import {saveDraft} from '#/team/member/drafts/free-drafts';
import {draftNames} from '#/team/member/routing/targets';
import {NOTE_MAX, worksOf} from '#/team/member/routing/work-lines';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useSave} from '#/ui/hooks/useSave';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {EmptyScreen} from '#/ui/kit/EmptyScreen';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {FollowedForm} from '#/widgets/forms/useFollowedForm';
import {useFollowedForm} from '#/widgets/forms/useFollowedForm';
import {deleteUnusedPhoto} from '#/widgets/photos/unused-photo';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import type {DraftEntry} from './draft-form';
import {enteredBody, removedWorks, typedNumber} from './draft-form';
import {DraftFiles} from './DraftFiles';
import {DraftPurchase} from './DraftPurchase';
import type {OpenedDraft} from './read-draft';
import {readDraftForm} from './read-draft';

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
  object: object_id = '',
  kind,
  ...params
}: MemberDraftParams) {
  const db = useWorkspaceDb();
  const target = {space, object_id};
  // The route's `object` and `id` say what to open. A missing `space` or `object` arrives here as
  // an empty string, not as undefined.
  const form = useFollowedForm(readDraftForm(db, {space, object: object_id, ...params}, seedDeps));
  if (form) {
    // A saved draft's own kind wins over the route's. For a new record any value but 'work', a
    // missing one too, opens a purchase.
    const wanted = kind === 'work' ? 'work' : 'purchase';
    return <DraftForm form={form} target={target} kind={form.opened.draft?.kind ?? wanted} />;
  }
  // An `id` in the route means that a certain draft was wanted, so the message is about the
  // record; without one it is about the object.
  return params.id ? (
    <EmptyScreen title="Запись недоступна" hint="Она уже отправлена или удалена." />
  ) : (
    <EmptyScreen title="Объект недоступен" hint="Список работ и материалов загрузится при связи." />
  );
}

type DraftFormProps = {
  form: FollowedForm<OpenedDraft>;
  target: {space: string; object_id: string};
  kind: Draft['kind'];
};

function DraftForm({form, target, kind}: DraftFormProps) {
  const db = useWorkspaceDb();
  const today = toIsoDate(new Date());
  const {fields: entry, opened} = form;
  const {object, draft} = opened;
  // Spreads the edited entry over the old form fields, so that the date, which is no part of
  // `DraftEntry`, stays in the form.
  const change = (edit: (old: DraftEntry) => DraftEntry) =>
    form.change(old => ({...old, ...edit(old)}));
  const date = dateState(entry.date, typed => form.enter({date: typed}));
  const coming = useComingPhotos();
  const isWork = kind === 'work';
  const works = worksOf(object);
  const name = object?.name ?? draft?.body.object_name ?? '';
  // Compared only once the object has its view: without the owner's list one can't tell a removed
  // work from one that hasn't loaded.
  const removed = isWork && draft && object?.view ? removedWorks(draft.body.items, works) : [];

  // The order matters. `enteredBody` throws on a bad date, quantity or price, which leaves the
  // stored draft, its photos and the sync untouched.
  const save = useSave(() => {
    const entered = enteredBody(kind, date.iso, entry, works);
    // With the object at hand its present names go into the body. Without it the name saved in the
    // draft is kept, so the record doesn't lose its title.
    const body = {...entered, ...(object ? draftNames(object) : {object_name: name})};
    // `id` is undefined for a new record and names the existing draft when one is edited.
    saveDraft(db, {id: draft?.id, ...target, kind, body}, seedDeps);
    // Goes through the files that the draft had before this save. It has to follow `saveDraft`,
    // since until then the stored draft still lists a photo that the member has just taken out.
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
                change(old => ({...old, volumes: {...old.volumes, [work.id]: typed}}))
              }
              parse={typedNumber}
              calc
            />
          ))}
        </Card>
      ) : (
        <>
          <DraftPurchase entry={entry} materials={object?.view?.materials ?? []} change={change} />
          <DraftFiles
            files={entry.files}
            coming={coming}
            change={edit => change(old => ({...old, files: edit(old.files)}))}
          />
        </>
      )}
      <Field
        label="Примечание"
        value={entry.note}
        onChangeText={note => change(old => ({...old, note}))}
        maxLength={NOTE_MAX}
      />
      <Button
        {...coming.hold({title: 'Сохранить и отправить'})}
        onPress={() => askAboutDay(date.iso, save)}
      />
      <Muted>
        Без связи запись сохранится на телефоне и уйдёт владельцу, когда связь появится.
      </Muted>
    </Screen>
  );
}
