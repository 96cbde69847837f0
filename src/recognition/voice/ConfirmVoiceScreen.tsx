/*
 * Turns a job id into a screen on which a dictated day is checked line by line and then booked.
 * The outer component picks the owner's view for a crew's job, the personal form, or a notice that
 * there is nothing to confirm. The form holds one draft, from which previews, warnings, totals and
 * cards are worked out anew as it changes, and the cards write back through the draft's change
 * functions. Booking and discarding are left to FinishDictation, which gets the same warnings and
 * money cards. A move to another object opens the dictation again and mounts the form afresh.
 */
import {router} from 'expo-router';
import type {ReactElement} from 'react';
import {useCallback, useMemo, useState} from 'react';
import {seedDeps} from '#/db/app-db';
import {writtenRows} from '#/db/kept-reading';
import {dayInWords, formatRub, inLine} from '#/domain';
import {capturedOn, getJob, jobCrew} from '#/ledger/jobs/jobs';
import {listObjects} from '#/ledger/objects/objects';
import {draftWorksLine} from '#/ledger/output/draft-pool';
import {pricesBefore} from '#/ledger/output/recorded-price';
import {listMaterials} from '#/ledger/stock/materials';
import type {WriteoffIssue} from '#/ledger/stock/writeoff-warnings';
import {EarlierTelling} from '#/recognition/jobs/EarlierTelling';
import {NothingToConfirm} from '#/recognition/jobs/NothingToConfirm';
import {linesTotal} from '#/recognition/jobs/typed-lines';
import {DateField} from '#/ui/dates/DateField';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Row} from '#/ui/kit/Row';
import {Screen} from '#/ui/kit/Screen';
import {Body, Muted, Title, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useNewMaterial} from '#/widgets/materials/useNewMaterial';
import {StockTiles} from '#/widgets/materials/StockTiles';
import {PhotoStrip} from '#/widgets/photos/PhotoStrip';
import {NewWorkNotes} from '#/widgets/forms/NewWorkNotes';
import {ZoneField} from '#/widgets/forms/ZoneField';
import {useNewObject} from '#/widgets/forms/created-object';
import {PlaceChoice} from '#/widgets/places/PlaceChoice';
import {useComingPhotos} from '#/widgets/photos/useComingPhotos';
import {bringByCustomer, isToldAgain, previewWriteoffs, usedMaterial, workedLines} from './booking';
import {BuyCard} from './BuyCard';
import {CorrectionCard} from './CorrectionCard';
import type {Dictation} from './dictation';
import {openDictation} from './dictation';
import type {VoiceConfirmDraft, VoiceWriteoffLine} from './draft';
import {hasUnbooked, included, isIdle, leadsToRecord, liveId} from './draft';
import {FinishDictation} from './FinishDictation';
import {staleWriteoffs, toldInPacks} from './followed-writeoffs';
import {MoneyForms} from './MoneyForms';
import {moveDictation} from './other-object';
import type {VoiceEntry} from './parts';
import {placeAndDay, toldBesides} from './parts';
import {meantAgain, toldFirst} from './told-earlier';
import {useSiteDoubt} from './useSiteDoubt';
import {isSettled, useToldMoney} from './useToldMoney';
import {useVoiceDraft} from './useVoiceDraft';
import type {AddWorkGuarded} from './WorkCard';
import {WorkCard} from './WorkCard';
import {WriteoffCard} from './WriteoffCard';
import {pricedWorks} from './what-is-meant';

type ConfirmVoiceProps = {
  id: string;
  /** For a work that the price list of an owner's object lacks. */
  proposeWork: AddWorkGuarded;
  /** Shown instead for what a crew member has dictated for an owner. */
  forOwner: ReactElement;
};

export function ConfirmVoiceScreen({id, forOwner, proposeWork}: ConfirmVoiceProps) {
  const db = useWorkspaceDb();
  // `readAgain` goes down as `onMoved`: after a move the dictation has to be opened again to carry
  // its new object.
  const [dictation, readAgain] = useDbQuery(() => openDictation(db, id), [db, id], {still: true});
  // Read once, on mounting, so the choice of view doesn't flip when the job is closed while the
  // screen is still up.
  const [job] = useState(() => getJob(db, id));
  // This comes before the look at `dictation`, so a crew member's recording gets the owner's view
  // whether or not it opens as a personal one.
  if (job && jobCrew(job)) return forOwner;
  // The key joins the job's id and the object's. A move changes it, so the form starts over with
  // state made for the new object rather than carrying over the old one's.
  return dictation ? (
    <PersonalConfirmVoice
      key={id + dictation.object.id}
      dictation={dictation}
      onMoved={readAgain}
      proposeWork={proposeWork}
    />
  ) : (
    <NothingToConfirm
      jobId={id}
      hint="Объект этой записи удалён, или её разбор не читается. Верните объект из «Корзины» - запись откроется."
      goneHint="Запись уже проведена или не разобрана."
    />
  );
}

type PersonalProps = Pick<ConfirmVoiceProps, 'proposeWork'> & {
  dictation: Dictation;
  /** It belongs to another object now. */
  onMoved: () => void;
};

/** A dictated day, to be checked line by line and booked into the user's own books. */
function PersonalConfirmVoice({dictation, onMoved, proposeWork}: PersonalProps) {
  const db = useWorkspaceDb();
  const {object, result, start} = dictation;
  const {draft, date, ...form} = useVoiceDraft(dictation);
  const {change} = form;
  const coming = useComingPhotos();
  // Money cards for the draft as it stands. They are shown on this screen, and the same list is
  // asked about before booking.
  const told = useToldMoney(dictation, draft, form.goToEnter);
  // `readWorks` is called when a card has added a work, so that the new one is among the choices
  // at once.
  const [works, readWorks] = useDbQuery(() => pricedWorks(db, object.id), [db, object.id], {
    still: true,
  });
  // There is nothing to compare with while the date is unreadable, nor on a crew's object. The
  // work cards then get no earlier price.
  const [before] = useDbQuery(
    () => (date.iso && !dictation.isCrewObject ? pricesBefore(db, object.id, date.iso) : null),
    [db, object.id, date.iso, dictation.isCrewObject],
  );
  const [materials] = useDbQuery(() => listMaterials(db), [db], {still: true});
  // Stock is judged anew on a return from another screen, and not after this one's own booking.
  const [stock, readStock] = useDbQuery(() => writtenRows(db), [db]);
  // The memo depends on the draft's items and write-offs, not on the draft as a whole: a change
  // that leaves both arrays alone doesn't run the preview again. Whatever else previewWriteoffs
  // comes to read from the draft has to be added to the list below. Issues are found by material
  // and sources by the line's key.
  const {issues, sources, less} = useMemo(
    () => previewWriteoffs(db, object.id, materials, draft, date.iso, dictation.job),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the last says when to read again
    [db, object.id, materials, draft.items, draft.writeoffs, date.iso, stock],
  );
  const doubts = useMemo(
    () => [...staleWriteoffs(db, materials, draft), ...toldInPacks(db, draft, result.transcript)],
    [db, materials, draft, result],
  );
  // Asked only when there are issues, because the answer serves no other end than to hold them
  // back.
  const isAgain = useMemo(
    () => issues.length > 0 && isToldAgain(db, dictation, draft, date.iso),
    [db, dictation, draft, date.iso, issues],
  );
  // Two lists on purpose. `warnings` has everything and goes with the question before booking.
  // `shown` drops the stock issues while the day looks like one told already, since those
  // write-offs may be in the books and would be counted against the stock twice. The doubts stay
  // in both.
  const warnings = [...doubts, ...issues];
  const shown = isAgain ? doubts : warnings;
  const total = linesTotal(workedLines(draft, works, dictation.isCrewObject));
  // Idle write-offs get no card, and if all are idle the section has no title either. They remain
  // in the draft.
  const used = draft.writeoffs.filter(line => !isIdle(line));
  const [objects] = useDbQuery(() => listObjects(db), [db], {still: true});
  const move = useCallback(
    (objectId: string | null) => {
      // The choice may come back empty, and that moves nothing.
      if (!objectId) return;
      // Choosing the object that is already set is an answer too: it confirms the place without
      // moving anything.
      if (objectId === object.id) return change({isPlaced: true});
      // The dictation is opened again only after a move that went through. If it fails, the form
      // stays with its object and its draft.
      if (attempt(() => moveDictation(db, dictation, draft, objectId, seedDeps))) onMoved();
    },
    [db, dictation, draft, object.id, change, onMoved],
  );
  // A newly made object takes the same path as a chosen one, through `move`.
  const askForObject = useNewObject(move);
  const siteDoubt = useSiteDoubt(dictation, draft, move, askForObject);
  // The draft as it would be had the user confirmed this object. Nothing is stored by it.
  const here = {...draft, isPlaced: true};
  // Worked out ahead for the answer «Оставить здесь», as a hook can't be called from a button's
  // handler. The last argument is true only while the object is in doubt, which is the one case
  // where that answer is offered.
  const toldHere = useToldMoney(dictation, here, form.goToEnter, siteDoubt !== null);
  // Matched by material, so with two lines of the same material both offer to have it brought by
  // the customer.
  const isPerhapsBrought = (line: VoiceWriteoffLine) =>
    issues.some(issue => issue.isPerhapsBrought && issue.material_id === line.material_id);
  // While the date field holds no valid day, the day first proposed stands in for it.
  const day = date.iso ?? dictation.start.date;
  // This is done at once and doesn't wait for the day to be booked. Neither the draft nor the date
  // changes by it, so the stock has to be read again, or the preview would keep its old warnings.
  const bring = ({material_id}: VoiceWriteoffLine) => {
    const take = () => bringByCustomer(db, object.id, draft, material_id!, day, seedDeps);
    if (attempt(take)) readStock();
  };
  // A material made from the stock tiles or from a write-off card is handed to the draft by
  // `takeMaterial`.
  const newMaterial = useNewMaterial(form.takeMaterial);
  const [first] = useDbQuery(() => toldFirst(db, dictation, draft), [db, dictation, draft]);
  // A day told before comes first, then the first money card that has something ahead of it. The
  // same value draws the warning and keeps the correction cards from settling on a record too
  // early.
  const earlier = first ?? told.find(one => one.ahead)?.ahead;
  // The other parts of the same telling. The first of them is where the user goes once this one is
  // done with.
  const [besides] = useDbQuery(() => toldBesides(db, dictation), [db, dictation], {still: true});
  // A line that points to a record is drawn as a correction only while it isn't included. Once it
  // is called a new work or a new use there, it becomes included and turns into an ordinary card
  // in the same place. The proposed due day of a purchase is looked up by index in `start.buys`,
  // so `draft.buys` must keep the order and length it began with.
  return (
    <Screen>
      <Card>
        <PlaceChoice
          label="Объект"
          objects={objects}
          value={object.id}
          onChange={move}
          onNewObject={siteDoubt?.buttons.length ? undefined : askForObject}
        />
        <Muted>{`«${result.transcript}»`}</Muted>
        {besides.length > 0 && <Body>{`Дальше: ${besides.map(partInWords).join('; ')}`}</Body>}
        <Warning text={siteDoubt?.text} />
        {siteDoubt?.buttons.map(button => (
          <Button key={button.title} {...button} kind="secondary" />
        ))}
        {result.warnings.map((warning, index) => (
          <Warning key={index} text={warning} />
        ))}
        <DateField label="Дата работ" state={date} />
        {draft.items.some(({room}) => room === undefined) && (
          <ZoneField
            objectId={object.id}
            value={draft.note}
            onChange={note => form.change({note})}
          />
        )}
        {included(draft.items).length > 0 && (
          <NewWorkNotes objectId={object.id} day={date.iso} note={draft.note} />
        )}
      </Card>
      {earlier && (
        <WarnCard>
          <EarlierTelling earlier={earlier} />
        </WarnCard>
      )}
      <MoneyForms told={told} />

      <Title>Работы</Title>
      {result.items.length === 0 && <Muted>{noWorkText(draft)}</Muted>}
      <LastDay dictation={dictation} isAll={!hasUnbooked(draft) && told.every(isSettled)} />
      {draft.items.map(line =>
        leadsToRecord(line) && !line.include ? (
          <CorrectionCard
            key={line.key}
            line={line}
            card={works.find(({id}) => id === line.work_match)}
            dictation={dictation}
            hasEarlier={earlier !== undefined}
            draft={draft}
            changeWork={form.changeWork}
            changeWriteoff={form.changeWriteoff}
          />
        ) : (
          <WorkCard
            key={line.key}
            line={line}
            works={works}
            earlier={before?.get(line.work_match ?? '')}
            dictation={dictation}
            onChange={form.changeWork}
            onWorkAdded={readWorks}
            proposeWork={proposeWork}
          />
        ),
      )}
      <Card>
        <Row label="Итого выработка" value={total === null ? '-' : formatRub(total)} strong />
      </Card>

      {used.length > 0 && <Title>Списание материала</Title>}
      {used.map(line =>
        line.corrects && !line.include ? (
          <CorrectionCard
            key={line.key}
            line={line}
            card={materials.find(({id}) => id === line.material_id)}
            dictation={dictation}
            hasEarlier={earlier !== undefined}
            draft={draft}
            changeWork={form.changeWork}
            changeWriteoff={form.changeWriteoff}
          />
        ) : (
          <WriteoffCard
            key={line.key}
            line={line}
            materials={materials}
            objectId={object.id}
            issue={textsOf(shown, line.material_id)}
            source={sources.get(line.key)}
            onBrought={isPerhapsBrought(line) ? bring : null}
            onChange={form.changeWriteoff}
            missingOn={newMaterial.missingOn}
          />
        ),
      )}

      {draft.buys.length > 0 && <Title>Купить / привезти</Title>}
      {draft.buys.map((line, index) => (
        <BuyCard
          key={line.key}
          line={line}
          hint={liveId(materials, line.material_id) ? 'закроется приходом' : 'новое'}
          due={start.buys[index]?.due_date ?? null}
          onChange={form.changeBuy}
        />
      ))}

      <Card>
        <Title>Фото</Title>
        <PhotoStrip uris={draft.photos} coming={coming} onChange={form.setPhotos} />
        {draft.photos.length > 0 && included(draft.items).length === 0 && (
          <Warning text="Без работ фото не сохранятся." />
        )}
      </Card>
      <Title>Склад</Title>
      <Muted>
        {`Ошибка в материале? Поправьте склад и вернитесь - черновик сохраняется сам${form.isSaved ? ' (сохранён)' : ''}.`}
      </Muted>
      <StockTiles
        objectId={object.id}
        lines={usedMaterial(draft)}
        onNewMaterial={newMaterial.make}
      />
      <FinishDictation
        dictation={dictation}
        draft={draft}
        next={besides[0]}
        coming={coming}
        workDate={date.iso}
        told={told}
        toldHere={toldHere}
        siteDoubt={siteDoubt}
        warnings={warnings}
        shown={shown}
        less={less}
        change={form.change}
        leaveOut={form.leaveOut}
        takeSpokenPrices={form.takeSpokenPrices}
      />
    </Screen>
  );
}

/** «Всё как вчера»; the telling goes with the repeated record if that `isAll` of it. */
function LastDay({dictation, isAll}: {dictation: Dictation; isAll: boolean}) {
  const db = useWorkspaceDb();
  const {job, result} = dictation;
  const [{records}] = useDbQuery(() => meantAgain(db, dictation), [db, dictation], {still: true});
  // The job goes along only if one record can stand for the whole telling. With two records to
  // repeat there are two buttons, and neither carries the job.
  const jobId = isAll && records.length === 1 ? job.id : undefined;
  return records.map(({id: copyId, work_date, note, total}) => {
    // A room that was spoken wins over the note of the record being repeated; with neither,
    // nothing is passed.
    const room = result.room ?? note ?? undefined;
    // The copy is dated by the day of the recording, not by the day of the record it repeats.
    const params = {copyId, jobId, workDate: capturedOn(job), room};
    return (
      <Button
        key={copyId}
        title={`Повторить: ${inLine(dayInWords(work_date), note, formatRub(total))}`}
        kind="secondary"
        onPress={() => router.push({pathname: '/output/new', params})}
      />
    );
  });
}

/**
 * Empty halves are dropped before joining, so a part with no works named doesn't end in a loose
 * dash.
 */
const partInWords = (part: VoiceEntry): string =>
  [placeAndDay(part.objectName, part.day), draftWorksLine(part)].filter(Boolean).join(' - ');

/** Whoever has told of material or money only would repeat it in vain. */
function noWorkText({writeoffs, buys, isMoneyOnly}: VoiceConfirmDraft): string {
  // Lines that are switched off count as well: they were told, even if they won't be booked.
  return isMoneyOnly || writeoffs.length + buys.length > 0
    ? 'Работ не названо.'
    : 'Работ не распознано - запишите ещё раз или введите вручную.';
}

function textsOf(issues: readonly WriteoffIssue[], materialId: string | null): string {
  // Several issues of one material become lines of one text, and no issue gives an empty string.
  return issues.flatMap(issue => (issue.material_id === materialId ? issue.text : [])).join('\n');
}
