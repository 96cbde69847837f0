import {router} from 'expo-router';
import {capturedOn} from '#/ledger/jobs/jobs';
import {useDbQuery} from '#/ui/hooks/useDbQuery';
import {Button} from '#/ui/kit/Button';
import type {IconName} from '#/ui/kit/Icon';
import {Body} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import {useWorkspaceDb} from '#/ui/workspace/context';
import type {Dictation} from './dictation';
import type {ToldMoney, VoiceConfirmDraft} from './draft';
import {toEnter} from './told-money';

interface Form {
  advice: string;
  title: string;
  icon: IconName;
  pathname: '/cash/new' | '/purchase/new';
}

const FORMS: Record<ToldMoney, Form> = {
  paid: {
    advice: 'Оплату, аванс или расход внесите в форме: голосом они не записываются.',
    title: 'Платёж / расход',
    icon: 'wallet',
    pathname: '/cash/new',
  },
  bought: {
    advice: 'Купленное внесите приходом.',
    title: 'Приход вручную',
    icon: 'boxes',
    pathname: '/purchase/new',
  },
};

type MoneyFormsProps = Pick<VoiceConfirmDraft, 'wentToEnter'> & {
  dictation: Dictation;
  onGo: (told: ToldMoney) => void;
};

/** No dictated day books a payment or a purchase: whoever told of one would believe it entered. */
export function MoneyForms({dictation, wentToEnter, onGo}: MoneyFormsProps) {
  const db = useWorkspaceDb();
  const {job, object, result} = dictation;
  const date = capturedOn(job);
  const [left] = useDbQuery(
    () =>
      (['paid', 'bought'] as const).flatMap(told => {
        const said = toEnter(db, result, told, date, {wentToEnter});
        return said ? {told, said} : [];
      }),
    [db, result, date, wentToEnter],
  );
  return left.map(({told, said}) => {
    const {advice, pathname, ...button} = FORMS[told];
    const words = said.map(text => `«${text}»`).join(', ');
    return (
      <WarnCard key={told} when={words !== ''}>
        <Body>{words ? `Проверьте, есть ли в учёте: ${words}. ${advice}` : advice}</Body>
        <Button
          {...button}
          kind="secondary"
          onPress={() => {
            onGo(told);
            router.push({pathname, params: {objectId: object.id, date}});
          }}
        />
      </WarnCard>
    );
  });
}
