/*
 * The sheet where a receipt or a package is photographed and sent to be read, saved for later, or
 * replaced by another way of entry. `useReceiptCapture` owns the photos, the busy state and the
 * shared PDF; this component adds the kind of photo and the place, and passes both to the hook on
 * each render. From these it derives a few flags that decide which buttons are shown or enabled,
 * so that photos, a file and manual entry don't mix.
 */
import {useState} from 'react';
import type {Database} from '#/db/database';
import {bookDay} from '#/domain';
import {parseTeamObjectKey} from '#/ledger/crews/object-key';
import {objectOfDay} from '#/ledger/feeds/journal';
import {MAX_RECEIPT_PHOTOS} from '#/ledger/jobs/jobs';
import {listObjects} from '#/ledger/objects/objects';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import type {ActionTile} from '#/ui/kit/ActionTiles';
import {ActionTiles} from '#/ui/kit/ActionTiles';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import type {ChoiceOption} from '#/ui/kit/Choice';
import {Choice} from '#/ui/kit/Choice';
import {Screen} from '#/ui/kit/Screen';
import {SheetHeader} from '#/ui/kit/SheetHeader';
import {Body, Muted, Title} from '#/ui/kit/Text';
import {fromSheet} from '#/ui/navigation/from-sheet';
import type {RoutePath} from '#/ui/navigation/route-path';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {memberDraftRoute} from '#/widgets/crews/member-draft-route';
import {PhotoStrip} from '#/widgets/photos/PhotoStrip';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {RECEIPT_PHOTOS} from './receipt-files';
import {useReceiptCapture} from './useReceiptCapture';

/** The parameters of the route. */
export interface ReceiptParams {
  /** "package" for photos of packages and labels. */
  mode?: string;
  /** "1" when the user comes only to save a receipt for later. */
  later?: string;
  /** "1" when another app has shared the document. */
  shared?: string;
  objectId?: string;
  /** The job that has brought nothing, and whose receipt is captured anew. */
  jobId?: string;
}

/**
 * The values must be keys of `TEXTS`, because the chosen one is used to look the texts up; `as
 * const` lets the compiler check it.
 */
const MODES = [
  {value: 'document', label: 'Чек или накладная'},
  {value: 'package', label: 'Упаковка или этикетка'},
] as const;

/**
 * Both kinds need the same set of texts, as the layout reads them without asking which kind it
 * has.
 */
const TEXTS = {
  document: {
    sheet: 'Чек',
    title: 'Чек, накладная или УПД',
    note: `Снимайте ровно и целиком, чтобы читались строки и итог. Длинный чек - несколько фото сверху вниз, с небольшим перекрытием (до ${MAX_RECEIPT_PHOTOS}).`,
    photos: 'Фото документа',
    hint: 'Первое фото - верх чека. Если не влез - снимите следующую часть.',
  },
  package: {
    sheet: 'Упаковка',
    title: 'Коробка, бухта или этикетка',
    note: `Снимите этикетку так, чтобы читались название, артикул и сколько в упаковке. Разные товары - отдельными фото (до ${MAX_RECEIPT_PHOTOS}). Цены на упаковке нет - её и число упаковок укажете на проверке.`,
    photos: 'Фото упаковки',
    hint: 'Одна упаковка - одно-два фото: лицевая сторона и этикетка.',
  },
};

const FOR_LATER = 'Сохранить, разберу потом';

/**
 * The count matters only for documents, whose photos are parts of one receipt: 3 photos give
 * "Разобрать 3 фото как один чек", while 0 or 1 give "Разобрать сейчас".
 */
function parseTitle(isPackage: boolean, count: number): string {
  if (isPackage) return 'Распознать упаковку';
  return count > 1 ? `Разобрать ${count} фото как один чек` : 'Разобрать сейчас';
}

/**
 * The route's parameters, plus the lookup for crew objects, which the caller supplies.
 */
type ReceiptOverlayProps = ReceiptParams & {
  /** A crew member's objects whose purchases go to their owner. */
  crewChoices: (db: Database, kind: 'purchase') => ChoiceOption<string>[];
};

export function ReceiptOverlay({
  mode: firstMode,
  later,
  shared,
  objectId,
  jobId,
  crewChoices,
}: ReceiptOverlayProps) {
  const db = useWorkspaceDb();
  const [objects] = useDbQuery(() => listObjects(db), [db], {still: true});
  const [crewObjects] = useDbQuery(() => crewChoices(db, 'purchase'), [db, crewChoices], {
    still: true,
  });
  // The route parameter is a free string. Anything but "package" counts as a document, so the
  // lookup in `TEXTS` can't miss.
  const [mode, setMode] = useState<keyof typeof TEXTS>(
    firstMode === 'package' ? 'package' : 'document',
  );
  // The reminder that leads here speaks of the day's work.
  const [place, setPlace] = useState(() => {
    // The day's object is looked up only when the user comes to save for later; on other visits
    // the place stays unset unless the route names one.
    const worked = later === '1' ? objectOfDay(db, bookDay(new Date())) : null;
    // An object named by the route wins. The day's object counts only if it is among the listed
    // ones, since the choice below couldn't show another. Null stands for the stock.
    return objectId || (objects.some(({id}) => id === worked) ? worked : null);
  });
  const isPackage = mode === 'package';
  const capture = useReceiptCapture({
    place,
    isPackage,
    takesShared: shared === '1',
    insteadOf: jobId,
  });
  const {busy, photos, sharedPdf} = capture;
  // Photos still on their way are counted apart from `photos`, and the flags below consider both.
  const coming = useComingPhotos();
  // Own objects and crew objects share one choice and are told apart by their key. An own object,
  // or null for the stock, just becomes the place; a crew object leaves this sheet for the
  // member's draft and takes the photos along, and `place` stays as it was.
  const pickPlace = (chosen: string | null) => {
    const crewObject = parseTeamObjectKey(chosen);
    if (!crewObject) return setPlace(chosen);
    // Called before leaving, because the photos go on with the draft and no longer belong to this
    // sheet.
    capture.handOver();
    fromSheet(memberDraftRoute(crewObject, 'purchase', {photos}));
  };

  const texts = TEXTS[mode];
  const isForLater = later === '1';
  // Waits for photos still coming: with 2 here and 1 on its way, sending now would leave the third
  // out.
  const canSend = !busy && coming.count === 0 && photos.length > 0;
  // A package has no receipt to scan, dictate or type in, so these ways are for documents only.
  const takesOtherWays = !busy && !isPackage;
  // A file is taken instead of photos, not beside them, so one photo, even one still coming,
  // closes this way.
  const takesFile = takesOtherWays && photos.length + coming.count === 0;
  // Returns a handler and doesn't navigate by itself. The chosen place goes along as `objectId`,
  // after the other parameters; without a place the key is left out altogether.
  const leaveFor = (pathname: RoutePath, params?: Record<string, string>) => () =>
    fromSheet({pathname, params: {...params, ...(place && {objectId: place})}});

  const tiles: ActionTile[] = [];
  // When the user came to save for later, the same action has a full button of its own below, so
  // the tile would repeat it.
  if (canSend && !isForLater) {
    tiles.push({icon: 'save', label: FOR_LATER, onPress: capture.saveForLater});
  }
  // The tiles are pushed in the order they are shown: saving, then the file, then the ways without
  // a receipt.
  if (takesFile) tiles.push({icon: 'file-text', label: 'Файлом (PDF)', onPress: capture.pickPdf});
  // These stay open after the first photo, unlike the file and the QR code.
  if (takesOtherWays) {
    const tell = leaveFor('/voice', {mode: 'receipt'});
    tiles.push(
      {icon: 'mic', label: 'Чека нет - надиктовать', onPress: tell},
      {icon: 'pencil', label: 'Чека нет - ввести вручную', onPress: leaveFor('/purchase/new')},
    );
  }

  // The QR button stays in sight but disabled once a photo is there, while the tile for a file
  // disappears. For a later visit the save button shows even before it can be pressed, and reading
  // now steps back to a secondary button. The shared PDF has a button of its own, which depends on
  // `busy` and not on the photos. A package without photos has no tiles at all, hence the check
  // before the tile block.
  return (
    <Screen>
      <SheetHeader title={texts.sheet} />
      <Choice label="Что на фото" options={MODES} value={mode} onChange={setMode} />
      <Card>
        <Title>{texts.title}</Title>
        <Muted>{texts.note}</Muted>
        {!isPackage && (
          <>
            <Button
              title="Сканировать QR-код чека"
              icon="qr-code"
              kind="secondary"
              disabled={!takesFile}
              onPress={leaveFor('/scan-qr')}
            />
            <Muted>
              По QR позиции и цены приходят точные - из ФНС. Накладная или чек без QR - снимите фото
              ниже.
            </Muted>
          </>
        )}
      </Card>
      <Card>
        <PlaceChoice
          label="Куда: склад или объект"
          none="На склад"
          objects={objects}
          crewObjects={crewObjects}
          value={place}
          onChange={pickPlace}
        />
      </Card>
      <Card>
        <Title>{photos.length > 0 ? `${texts.photos}: ${photos.length}` : texts.photos}</Title>
        <PhotoStrip
          uris={photos}
          coming={coming}
          onChange={capture.changePhotos}
          // A photo taken during the wait would join no job, and go with the sheet.
          max={busy ? 0 : MAX_RECEIPT_PHOTOS}
          hint={texts.hint}
          params={{mode, objectId: place ?? ''}}
          {...RECEIPT_PHOTOS}
        />
      </Card>
      {isForLater && (
        <Button title={FOR_LATER} disabled={!canSend} onPress={capture.saveForLater} />
      )}
      {sharedPdf && !isPackage && (
        <Card>
          <Body bold>{sharedPdf.name}</Body>
          <Muted>Выберите выше, куда пришёл материал, и разберите файл.</Muted>
          <Button
            title={busy ? 'Разбираю…' : 'Разобрать файл'}
            disabled={busy}
            onPress={() => capture.parseShared(sharedPdf)}
          />
        </Card>
      )}
      <Button
        title={busy ? 'Разбираю…' : parseTitle(isPackage, photos.length)}
        kind={isForLater ? 'secondary' : 'primary'}
        disabled={!canSend}
        onPress={capture.parse}
      />
      {tiles.length > 0 && <ActionTiles tiles={tiles} />}
      {takesFile && (
        <Muted>
          Чек или накладная файлом: электронный чек из почты или приложения магазина, УПД из ЭДО -
          позиции по тексту файла точнее, чем по фото.
        </Muted>
      )}
      <Button title="Отмена" kind="secondary" disabled={busy} onPress={capture.cancel} />
    </Screen>
  );
}
