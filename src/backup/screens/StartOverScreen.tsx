import {useState} from 'react';
import {startOver} from '#/backup/backups';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Field} from '#/ui/kit/Field';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {leave} from '#/ui/navigation/leave';
import {beginAnew} from './begin-anew';
import {Cover} from './Cover';
import {useLabelledWork} from './useLabelledWork';

const WORD = 'УДАЛИТЬ';

async function deleteAll(): Promise<void> {
  await startOver();
  beginAnew(
    '/onboarding',
    'Данные удалены. Если передумали - «Ещё → Данные и копии → Вернуть данные как было».',
  );
}

export function StartOverScreen() {
  const [typed, setTyped] = useState('');
  const [label, run] = useLabelledWork();
  return (
    <Screen>
      <Card>
        <Title>Начать сначала</Title>
        <Body>
          Удалятся все объекты, выработка, склад, закупки, деньги, отчёты, прайс и нормы, а также
          неразобранные голосовые и чеки в очереди. Приложение откроется как новое.
        </Body>
        <Muted>
          Останутся: тема, папка автокопии и ключ копии на сервере. Сразу после удаления данные ещё
          можно вернуть: «Ещё → Данные и копии → Вернуть данные как было».
        </Muted>
        <Muted>
          Автокопии в папке и на сервере со временем заменятся новыми - старые не вечны.
        </Muted>
        <Field
          label={`Чтобы подтвердить, напишите ${WORD}`}
          placeholder={WORD}
          value={typed}
          onChangeText={setTyped}
        />
        <Button
          title="Удалить всё и начать сначала"
          kind="danger"
          disabled={typed.trim().toUpperCase() !== WORD}
          onPress={() => run('Удаляю…', deleteAll)}
        />
      </Card>
      <Button title="Отмена" kind="secondary" onPress={() => leave('/menu/data')} />
      {label && <Cover label={label} />}
    </Screen>
  );
}
