import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Title} from '#/ui/kit/Text';

type CustomerTextCardProps = {
  text: string;
  onType: (text: string) => void;
  /** Null while there is nothing to sum up. */
  onSumUp: (() => void) | null;
};

export function CustomerTextCard({text, onType, onSumUp}: CustomerTextCardProps) {
  return (
    <Card>
      <Title>Текст для заказчика</Title>
      <Field
        label="Над таблицей в PDF (необязательно)"
        value={text}
        onChangeText={onType}
        multiline
      />
      <Button
        title="Собрать: работы, материал, итого"
        icon="sparkles"
        kind="secondary"
        disabled={!onSumUp}
        onPress={() => onSumUp?.()}
      />
    </Card>
  );
}
