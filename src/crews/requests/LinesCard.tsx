/*
 * Shows the recorded lines of a request and, while it can be edited, turns them into fields for
 * the owner's corrections. The hook keeps the typed text apart from the request, follows the
 * request when a new copy arrives and tells whether the two differ. The card draws from both,
 * pairing them by position, and offers saving only when there is a difference.
 */
import {Fragment, useState} from 'react';
import {parseQty, parseRubles} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {lineName} from '#/team/owner/apply/request-terms';
import {usedText} from '#/team/owner/inbox/inbox-row';
import {askAboutDay} from '#/ui/dates/ask-about-day';
import {DateField} from '#/ui/dates/DateField';
import {dateState} from '#/ui/dates/useRuDate';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useEarlierInput, useUnfinishedForm} from '#/widgets/forms/useUnfinishedForm';
import type {EditForm, LineTexts, TypedEdit} from './edit-form';
import {followRequest, hasPrices, isChanged, materialNow, startEdit} from './edit-form';
import {inboxFlags} from './inbox-card';
import {lineQty, requestDate, workAmounts} from './request-lines';

export function useEditForm(req: OwnerRequest) {
  const earlier = useEarlierInput<TypedEdit>(req.id);
  // Input left unfinished earlier wins over a fresh start from the request; the fresh one is built
  // only for the first render.
  const [typed, setTyped] = useState(earlier ?? (() => startEdit(req)));
  // Set during render, so React renders again before the card can pair new lines with old texts.
  // The result has to hold the new request, or this condition would stay true and loop.
  if (typed.req !== req) setTyped(followRequest(typed, req));
  const {fields} = typed;
  // Rebuilds the state from the request and fields alone, so any typing after a save also drops
  // the isSaved mark.
  const change = (edit: (old: TypedEdit['fields']) => Partial<TypedEdit['fields']>) =>
    setTyped(old => ({req: old.req, fields: {...old.fields, ...edit(old.fields)}}));
  const date = dateState(fields.date, text => change(() => ({date: text})));
  // The form takes the parsed day, while the fields keep the date as typed.
  const form: EditForm = {...fields, date: date.iso};
  const {editable} = inboxFlags(req);
  // A request that can't be edited never counts as changed, whatever was typed before.
  const changed = editable && isChanged(req, form);
  const startOver = () => setTyped(startEdit(req));
  // Input is handed over for keeping only while it differs from the request. Starting over is
  // offered only for input that was brought back from earlier and still differs.
  useUnfinishedForm(changed ? typed : null, earlier && changed ? startOver : null, req.id);
  return {
    form,
    editable,
    changed,
    date,
    saved: () => setTyped(old => ({...old, isSaved: true})),
    setNote: (note: string) => change(() => ({note})),
    // Replaces one line by its position and keeps the others; an edit of the quantity leaves the
    // price text alone.
    changeLine: (index: number, texts: Partial<LineTexts>) =>
      change(({lines}) => ({
        lines: lines.map((line, place) => (place === index ? {...line, ...texts} : line)),
      })),
  };
}

type LinesCardProps = {
  req: OwnerRequest;
  edit: ReturnType<typeof useEditForm>;
  busy: boolean;
  onSave: () => void;
};

/** What the crew has recorded; while it waits, the owner corrects it right here. */
export function LinesCard({req, edit, busy, onSave}: LinesCardProps) {
  const {form, editable} = edit;
  const db = useWorkspaceDb();
  // Follows the typed quantities, not just the saved ones. Editing the note or the date keeps the
  // same lines array, so it doesn't change what this query depends on.
  const [used] = useDbQuery(() => materialNow(db, req, form.lines), [db, req, form.lines]);
  return (
    <Card>
      {editable ? <DateField label="Дата" state={edit.date} /> : <Muted>{requestDate(req)}</Muted>}
      {req.lines.map((line, index) => {
        const name = lineName(line);
        // Relies on the form having a text entry for each line of the request, in the same order.
        const texts = form.lines[index]!;
        const amounts = workAmounts(line);
        return (
          <Fragment key={index}>
            <Body bold>{line.unit ? `${name}, ${line.unit}` : name}</Body>
            {editable ? (
              <Field
                label="Количество"
                name={`Количество: ${name}`}
                value={texts.qty}
                onChangeText={qty => edit.changeLine(index, {qty})}
                parse={parseQty}
                calc
              />
            ) : (
              <Muted>{lineQty(line)}</Muted>
            )}
            {editable && hasPrices(req) && (
              <Field
                label="Цена, ₽"
                name={`Цена, ₽: ${name}`}
                value={texts.price}
                onChangeText={price => edit.changeLine(index, {price})}
                parse={parseRubles}
              />
            )}
            {amounts && <Muted>{amounts}</Muted>}
          </Fragment>
        );
      })}
      {used.materials.map((material, index) => (
        <Muted key={index}>{usedText(material)}</Muted>
      ))}
      {used.stale.map(text => (
        <Body key={text}>{text}</Body>
      ))}
      {editable ? (
        <Field
          label="Примечание"
          value={form.note}
          onChangeText={edit.setNote}
          maxLength={TEXT_MAX.note}
          multiline
        />
      ) : (
        Boolean(req.note) && <Muted>{req.note}</Muted>
      )}
      {edit.changed && (
        <>
          <Button
            title="Сохранить правку"
            disabled={busy}
            onPress={() => askAboutDay(edit.date.iso, onSave)}
          />
          <Muted>Бригада увидит вашу версию с отметкой «изменил заказчик».</Muted>
        </>
      )}
    </Card>
  );
}
