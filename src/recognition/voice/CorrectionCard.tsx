import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import type {Money, Quantity} from '#/domain';
import {dayInWords, formatRub, qtyWithUnit} from '#/domain';
import {setObjectWorkPrice} from '#/ledger/prices/object-price-list';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted, Title, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {qtyToInput} from '#/ui/numbers/typed-numbers';
import {useWorkspaceDb} from '#/ui/workspace/context';
import {useOldPriceQuestion} from '#/widgets/prices/useOldPriceQuestion';
import type {ToldBefore} from './corrections';
import {correctDraft, correctedQty, isCorrected, recordTaking, toldBefore} from './corrections';
import type {Dictation, PricedWork} from './dictation';
import type {ChangeLine, VoiceWorkLine, VoiceWriteoffLine} from './draft';

type CorrectionProps = {
  line: VoiceWorkLine;
  work: PricedWork;
  dictation: Dictation;
  onChange: ChangeLine<VoiceWorkLine>;
};

/** «Вчера было не 22, а 12»: the figure belongs where the first one stands, and is no work of its own. */
export function CorrectionCard(props: CorrectionProps) {
  const {line, work, dictation, onChange} = props;
  const {key, spoken} = line;
  const db = useWorkspaceDb();
  const {askOnChange, sheet} = useOldPriceQuestion(db);
  const [told] = useDbQuery(() => toldBefore(db, dictation, line), [db, dictation, line]);
  const qty = correctedQty(line);
  // «Откосы не по 600, а по 750».
  const price = qty === 0 || told?.qty === qty ? spoken : null;
  const isDone = isCorrected(db, line);
  const correctPrice = (is: Money) => {
    onChange(key, {isRecorded: true});
    askOnChange(dictation.object.id, () => setObjectWorkPrice(db, work.id, is, seedDeps));
  };
  return (
    <WarnCard when={!isDone}>
      <Title>{work.name}</Title>
      {isDone ? (
        <Muted>{`Исправлено: ${price === null ? qtyWithUnit(told?.qty ?? qty, work.unit) : formatRub(price)}.`}</Muted>
      ) : (
        <>
          {price === null ? (
            <CorrectedVolume {...props} told={told} qty={qty} />
          ) : (
            <>
              <Muted>Вы поправляете цену на этом объекте.</Muted>
              <Button
                title={`Исправить: ${formatRub(work.price)} → ${formatRub(price)}`}
                onPress={() => void attempt(() => correctPrice(price))}
              />
            </>
          )}
          <Button
            title="Уже исправлено"
            kind="secondary"
            onPress={() => onChange(key, {isRecorded: true})}
          />
          <Button
            title="Это новая работа"
            kind="secondary"
            onPress={() => onChange(key, {corrects: undefined, include: true})}
          />
        </>
      )}
      {sheet}
    </WarnCard>
  );
}

type VolumeProps = CorrectionProps & {told: ToldBefore | null; qty: Quantity};

function CorrectedVolume({line, work, onChange, told, qty}: VolumeProps) {
  const db = useWorkspaceDb();
  const {key, corrects} = line;
  const next = told?.is ?? qty;
  const is = qtyWithUnit(next, work.unit);
  const missing = corrects?.was ? `${qtyWithUnit(corrects.was, work.unit)} этой` : 'такой';
  const where = told && [dayInWords(told.day), told.room].filter(Boolean).join(' · ');
  const correct = ({draft, record}: ToldBefore) => {
    if (draft) correctDraft(db, draft, next, seedDeps);
    if (draft || told?.qty === next) return onChange(key, {isRecorded: true});
    onChange(key, {corrects: {was: corrects?.was ?? null, record}});
    const params = {editId: record, workId: work.id, volume: qtyToInput(next)};
    router.push({pathname: '/output/new', params});
  };
  return (
    <>
      <Warning text={unitDoubt(line.unit, work.unit, 'вы сказали', 'в прайсе')} />
      <Muted>
        {told
          ? `Вы поправляете ${told.draft ? 'черновик' : 'записанное'}: ${where}.`
          : `Вы поправляете записанное, но ${missing} работы на этом объекте нет: она ещё не разобрана, стоит на другом объекте или названа иначе. Исправьте её там: ${is}.`}
      </Muted>
      {told && (
        <Button
          title={
            told.qty === next
              ? `Там уже ${is}`
              : `Исправить: ${qtyWithUnit(told.qty, work.unit)} → ${is}`
          }
          onPress={() => void attempt(() => correct(told))}
        />
      )}
    </>
  );
}

type MaterialProps = {
  line: VoiceWriteoffLine;
  dictation: Dictation;
  onChange: ChangeLine<VoiceWriteoffLine>;
};

/** «Клея вчера ушло не четыре мешка, а пять»: written off anew, it would be nine. */
export function CorrectedMaterial({line, dictation, onChange}: MaterialProps) {
  const db = useWorkspaceDb();
  const {key, said, qty, unit, material_id} = line;
  const isDone = isCorrected(db, line);
  const [record] = useDbQuery(
    () => material_id && recordTaking(db, dictation, material_id),
    [db, dictation, line],
  );
  const open = () => {
    onChange(key, {corrects: {record: record!}});
    router.push({pathname: '/output/new', params: {editId: record!}});
  };
  return (
    <WarnCard when={!isDone}>
      <Title>{said}</Title>
      <Muted>
        {`Вы поправляете расход: ${qty} ${unit}. ${record ? 'Исправьте его в записи работы.' : 'На этом объекте его ещё нет.'}`}
      </Muted>
      {record && <Button title="Открыть запись" onPress={open} />}
      {!isDone && (
        <Button
          title="Уже исправлено"
          kind="secondary"
          onPress={() => onChange(key, {isRecorded: true})}
        />
      )}
      {!isDone && (
        <Button
          title="Это новый расход"
          kind="secondary"
          onPress={() => onChange(key, {corrects: undefined, include: true})}
        />
      )}
    </WarnCard>
  );
}
