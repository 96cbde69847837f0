import {router} from 'expo-router';
import {capturedOn} from '#/ledger/jobs/jobs';
import {Button} from '#/ui/kit/Button';
import {Body} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import type {Dictation} from './dictation';

/** No dictated day books a payment or a purchase: whoever told of one would believe it entered. */
export function ToldMoney({dictation: {job, object, result}}: {dictation: Dictation}) {
  const {items, paid, bought = []} = result;
  const params = {objectId: object.id, date: capturedOn(job)};
  // An answer without the field leaves it open what was meant where no work was heard.
  const mayBePaid = paid ? paid.length > 0 : items.length === 0;
  return (
    <>
      {mayBePaid && (
        <WarnCard when={paid !== undefined}>
          <Body>
            {`${notTaken(paid)}Оплату, аванс или расход внесите в форме: голосом они не записываются.`}
          </Body>
          <Button
            title="Платёж / расход"
            icon="wallet"
            kind="secondary"
            onPress={() => router.push({pathname: '/cash/new', params})}
          />
        </WarnCard>
      )}
      {bought.length > 0 && (
        <WarnCard>
          <Body>{`${notTaken(bought)}Купленное внесите приходом.`}</Body>
          <Button
            title="Приход вручную"
            icon="boxes"
            kind="secondary"
            onPress={() => router.push({pathname: '/purchase/new', params})}
          />
        </WarnCard>
      )}
    </>
  );
}

function notTaken(said: readonly string[] = []): string {
  return said.length > 0 ? `Не записано: ${said.map(text => `«${text}»`).join(', ')}. ` : '';
}
