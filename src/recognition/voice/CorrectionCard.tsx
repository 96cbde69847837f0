import {router} from 'expo-router';
import {seedDeps} from '#/db/app-db';
import {dayInWords, qtyWithUnit} from '#/domain';
import {unitDoubt} from '#/recognition/jobs/typed-lines';
import {attempt} from '#/ui/errors/show-error';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Muted, Title, Warning} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {ToldBefore} from './corrections';
import {correctDraft, correctedQty, toldBefore} from './corrections';
import type {Dictation, PricedWork} from './dictation';
import type {ChangeLine, VoiceWorkLine} from './draft';

type CorrectionCardProps = {
  line: VoiceWorkLine;
  work: PricedWork;
  dictation: Dictation;
  onChange: ChangeLine<VoiceWorkLine>;
};

/** «Вчера было не 22, а 12»: the figure belongs where the first one stands, and is no work of its own. */
export function CorrectionCard({line, work, dictation, onChange}: CorrectionCardProps) {
  const db = useWorkspaceDb();
  const {key, corrects, isRecorded} = line;
  const [told] = useDbQuery(() => toldBefore(db, dictation, line), [db, dictation, line]);
  const qty = correctedQty(line);
  const is = qtyWithUnit(qty, work.unit);
  const isDone = isRecorded || told?.qty === qty;
  const where = told && [dayInWords(told.day), told.room].filter(Boolean).join(' · ');
  const change = told && `${qtyWithUnit(told.qty, work.unit)} → ${is}`;
  const correct = ({draft, record}: ToldBefore) => {
    if (draft) {
      correctDraft(db, draft, qty, seedDeps);
      return onChange(key, {isRecorded: true});
    }
    onChange(key, {corrects: {was: corrects?.was ?? null, record}});
    const params = {editId: record, workId: work.id, volume: line.qty};
    router.push({pathname: '/output/new', params});
  };
  return (
    <WarnCard when={!isDone}>
      <Title>{work.name}</Title>
      {isDone ? (
        <Muted>{`Исправлено: ${is}.`}</Muted>
      ) : (
        <>
          <Warning text={unitDoubt(line.unit, work.unit, 'вы сказали', 'в прайсе')} />
          <Muted>
            {told
              ? `Вы поправляете ${told.draft ? 'черновик' : 'записанное'}: ${where}.`
              : `Вы поправляете записанное, но такой работы на этом объекте нет: она ещё не разобрана, стоит на другом объекте или названа иначе. Исправьте её там: ${is}.`}
          </Muted>
          {told && (
            <Button
              title={`Исправить: ${change}`}
              onPress={() => void attempt(() => correct(told))}
            />
          )}
          <Button
            title="Это новая работа"
            kind="secondary"
            onPress={() => onChange(key, {corrects: undefined, include: true})}
          />
        </>
      )}
    </WarnCard>
  );
}
