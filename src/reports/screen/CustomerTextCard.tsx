/*
 * Shows the customer's text without keeping a copy: typing and the compose button both become
 * events for the desk, and the new text comes back through the props.
 */
import type {ReportDesk} from '#/reports/session/task-runner';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Muted, Title} from '#/ui/kit/Text';

type CustomerTextCardProps = {
  desk: ReportDesk;
  text: string;
  /** Whether there is anything to put together. */
  canSumUp: boolean;
};

export function CustomerTextCard({desk, text, canSumUp}: CustomerTextCardProps) {
  const type = (typed: string) => desk.tell({type: 'introTyped', text: typed});
  // The event carries no text, since composing is left to whatever handles the desk's events.
  const sumUp = () => desk.tell({type: 'introComposed'});
  return (
    <Card>
      <Title>Текст для заказчика</Title>
      <Field
        label="Над таблицей в PDF (необязательно)"
        value={text}
        onChangeText={type}
        multiline
      />
      {text !== '' && <Muted>Уйдёт вместе с отчётом.</Muted>}
      <Button
        title="Собрать: работы, материал, итого"
        icon="sparkles"
        kind="secondary"
        disabled={!canSumUp}
        onPress={sumUp}
      />
    </Card>
  );
}
