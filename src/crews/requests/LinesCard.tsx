import {Fragment, useState} from 'react';
import {parseQty, parseRubles, toIsoDate} from '#/domain';
import type {OwnerRequest} from '#/server/formats/team/requests';
import {TEXT_MAX} from '#/server/formats/team/requests';
import {usedText} from '#/team/owner/inbox/inbox-row';
import {DateField} from '#/ui/dates/DateField';
import {useRuDate} from '#/ui/dates/useRuDate';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Body, Muted} from '#/ui/kit/Text';
import {useLossQuestion} from '#/widgets/forms/useLossQuestion';
import type {EditForm, LineTexts} from './edit-form';
import {hasPrices, isChanged, startTexts} from './edit-form';
import {inboxFlags} from './inbox-card';
import {lineName, lineQty, requestDate, workAmounts} from './request-lines';

export function useEditForm(req: OwnerRequest) {
  const date = useRuDate(req.date ?? toIsoDate(new Date()));
  const [note, setNote] = useState(req.note ?? '');
  const [lines, setLines] = useState(() => startTexts(req));
  const form: EditForm = {date: date.iso, note, lines};
  const {editable} = inboxFlags(req);
  const changed = editable && isChanged(req, form);
  useLossQuestion(changed);
  return {
    form,
    editable,
    changed,
    date,
    setNote,
    changeLine: (index: number, changed: Partial<LineTexts>) =>
      setLines(old => old.map((line, place) => (place === index ? {...line, ...changed} : line))),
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
  return (
    <Card>
      {editable ? <DateField label="Дата" state={edit.date} /> : <Muted>{requestDate(req)}</Muted>}
      {req.lines.map((line, index) => {
        const name = lineName(line);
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
      {req.materials?.map((material, index) => (
        <Muted key={index}>{usedText(material)}</Muted>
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
          <Button title="Сохранить правку" disabled={busy} onPress={onSave} />
          <Muted>Бригада увидит вашу версию с отметкой «изменил заказчик».</Muted>
        </>
      )}
    </Card>
  );
}
