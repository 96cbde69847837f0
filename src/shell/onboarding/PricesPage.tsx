import {router} from 'expo-router';
import {appDb} from '#/db/app-db';
import {formatRub} from '#/domain';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {features} from '#/ui/features';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Muted, Title} from '#/ui/kit/Text';
import {PinnedFooter} from './PinnedFooter';

export function PricesPage({onDone}: {onDone: () => void}) {
  const [works] = useDbQuery(() => listWorkTypes(appDb));
  return (
    <>
      <Screen>
        <Title>По каким ценам работаете?</Title>
        <Muted>Пока это цены из набора. Свои поставите в прайсе объекта.</Muted>
        {features.priceRecognition && (
          <Button
            title="Загрузить свой прайс (файл или фото)"
            kind="secondary"
            icon="paperclip"
            onPress={() => router.push('/price-import')}
          />
        )}
        <Card>
          <Muted>Прайс сейчас:</Muted>
          {works.map(({id, name, unit, default_price}) => (
            <Row key={id} label={name} value={`${formatRub(default_price)}/${unit}`} />
          ))}
        </Card>
      </Screen>
      <PinnedFooter>
        <Button title="Пропустить" kind="secondary" onPress={onDone} />
      </PinnedFooter>
    </>
  );
}
