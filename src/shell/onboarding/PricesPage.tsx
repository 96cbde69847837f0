/*
 * Lets a new user dictate his prices, import a price list or go on with the prices already there.
 * VoicePrices runs the dictation and hands back its controls and review rows, which this page lays
 * out in one long list above the current prices. Saved changes go to the database and the list is
 * read again. The number of unsaved drafts, reported back through a callback, decides whether the
 * plain skip button is offered.
 */
import {router} from 'expo-router';
import {useState} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {formatRub} from '#/domain';
import {applyPriceChanges} from '#/ledger/prices/default-prices';
import type {PriceChange} from '#/ledger/prices/work-types';
import {listWorkTypes} from '#/ledger/prices/work-types';
import {buildPricesContext} from '#/recognition/contexts';
import {SPEECH_LOST, VoicePrices} from '#/recognition/prices/VoicePrices';
import {appAlert} from '#/ui/dialogs/app-alert';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {cardSlices} from '#/ui/kit/Card';
import {LongScreen} from '#/ui/kit/LongScreen';
import {PinnedFooter} from '#/ui/kit/PinnedFooter';
import {Row} from '#/ui/kit/Row';
import {Muted, Title} from '#/ui/kit/Text';

export function PricesPage({onDone}: {onDone: () => void}) {
  const [works, reload] = useDbQuery(() => listWorkTypes(appDb), [], {still: true});
  // Above zero the pinned skip button disappears, so that dictated prices can't be passed over
  // without a question; the way on is then the one given to VoicePrices, which asks first.
  const [drafts, setDrafts] = useState(0);
  // Tells VoicePrices whether the write succeeded. The list is reloaded only on success; attempt
  // deals with an error, and false comes back instead of an exception.
  const save = (changes: readonly PriceChange[]) => {
    const isSaved = attempt(() => applyPriceChanges(appDb, changes, seedDeps));
    if (isSaved) reload();
    return isSaved;
  };
  // Only «Уйти» goes on to the next page; «Остаться» has no handler and leaves everything as it
  // is.
  const leaveUnsaved = () =>
    appAlert(SPEECH_LOST.title, SPEECH_LOST.text, [
      {text: 'Остаться', style: 'cancel'},
      {text: 'Уйти', style: 'destructive', onPress: onDone},
    ]);
  // Cut into slices instead of being one card, so that the prices can be rows of the same
  // LongScreen as the review.
  const priceList = cardSlices([
    <Muted key="now">Прайс сейчас:</Muted>,
    ...works.map(({id, name, unit, default_price}) => (
      <Row key={id} label={name} value={`${formatRub(default_price)}/${unit}`} />
    )),
  ]);
  return (
    <>
      <VoicePrices
        big
        buildContext={() => buildPricesContext(appDb)}
        onSave={save}
        onDone={onDone}
        onDraftsChange={setDrafts}
        wayOn={<Button title="Дальше без сохранения" kind="secondary" onPress={leaveUnsaved} />}
      >
        {({controls, review, scroller}) => (
          <LongScreen scroller={scroller} rows={[...review, ...priceList]}>
            <Title>По каким ценам работаете?</Title>
            <Muted>
              Нажмите и продиктуйте: «розетка шестьсот, точка света семьсот, кабель по сто за метр».
              Или пропустите - цены из набора ниже.
            </Muted>
            <Button
              title="Загрузить свой прайс (файл или фото)"
              kind="secondary"
              icon="paperclip"
              onPress={() => router.push('/price-import')}
            />
            {controls}
          </LongScreen>
        )}
      </VoicePrices>
      {drafts === 0 && (
        <PinnedFooter>
          <Button title="Пропустить" kind="secondary" onPress={onDone} />
        </PinnedFooter>
      )}
    </>
  );
}
