import {router} from 'expo-router';
import {dayInWords, formatRub, kopecksToInput} from '#/domain';
import {capturedOn, namedDay} from '#/ledger/jobs/jobs';
import {objectNames, placeName} from '#/ledger/stock/place-names';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import type {IconName} from '#/ui/kit/Icon';
import {Body, Muted} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Dictation} from './dictation';
import type {ToldMoney, VoiceConfirmDraft} from './draft';
import type {Entered} from './told-money';
import {toldMoney} from './told-money';

interface Form {
  advice: string;
  title: string;
  icon: IconName;
  pathname: '/cash/new' | '/purchase/new';
  correction: string;
}

const FORMS: Record<ToldMoney, Form> = {
  paid: {
    advice: 'Оплату, аванс или расход внесите в форме: голосом они не записываются.',
    title: 'Платёж / расход',
    icon: 'wallet',
    pathname: '/cash/new',
    correction: 'Исправить платёж',
  },
  bought: {
    advice: 'Купленное внесите приходом.',
    title: 'Приход вручную',
    icon: 'boxes',
    pathname: '/purchase/new',
    correction: 'Исправить закупку',
  },
};

type MoneyFormsProps = Pick<VoiceConfirmDraft, 'wentToEnter'> & {
  dictation: Dictation;
  onGo: (told: string) => void;
};

/** No dictated day books a payment or a purchase: whoever told of one would believe it entered. */
export function MoneyForms({dictation, wentToEnter, onGo}: MoneyFormsProps) {
  const db = useWorkspaceDb();
  const {job, object, result} = dictation;
  const said = capturedOn(job);
  const date = namedDay(result.work_date, said);
  const [{entries, names}] = useDbQuery(() => {
    const told = (what: ToldMoney) =>
      toldMoney(db, result, what, said, {wentToEnter}).map(entry => ({...entry, ...FORMS[what]}));
    return {entries: [...told('paid'), ...told('bought')], names: objectNames(db)};
  }, [db, result, said, wentToEnter]);
  const inBooks = ({date: day, amount, object_id}: Entered) =>
    [dayInWords(day), placeName(names, object_id), formatRub(amount)].join(' · ');
  return entries.map(({key, words, sum, entered, corrects, advice, pathname, ...form}) => {
    const {title, correction, icon} = form;
    if (entered) {
      return (
        <Card key={key}>
          <Muted>{`«${words}» - уже в учёте: ${inBooks(entered)}.`}</Muted>
        </Card>
      );
    }
    const amount = sum ? kopecksToInput(sum) : undefined;
    const params = corrects ? {editId: corrects.id, amount} : {objectId: object.id, date, amount};
    const toCheck = words ? `Проверьте, есть ли в учёте: «${words}». ${advice}` : advice;
    return (
      <WarnCard key={key} when={words !== ''}>
        <Body>{corrects ? `«${words}». В учёте: ${inBooks(corrects)}.` : toCheck}</Body>
        <Button
          title={corrects ? correction : title}
          icon={icon}
          kind="secondary"
          onPress={() => {
            onGo(key);
            router.push({pathname, params});
          }}
        />
      </WarnCard>
    );
  });
}
