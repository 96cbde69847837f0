import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';
import type {ToldCard} from './useToldMoney';

/** No dictated day books a payment or a purchase: whoever told of one would believe it entered. */
export function MoneyForms({told}: {told: readonly ToldCard[]}) {
  return told.map(({key, words, text, isEntered, button, correct}) =>
    isEntered ? (
      <Card key={key}>
        <Muted>{text}</Muted>
        <Button {...button} title="Нет, внести ещё" kind="secondary" />
      </Card>
    ) : (
      <WarnCard key={key} when={words !== ''}>
        <Body>{text}</Body>
        <Button {...button} kind="secondary" />
        {correct && <Button {...correct} kind="secondary" />}
      </WarnCard>
    ),
  );
}
