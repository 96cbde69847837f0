import {appAlert} from '#/ui/dialogs/app-alert';
import {Body} from '#/ui/kit/Text';
import {WarnCard} from '#/ui/kit/WarnCard';

type StockWarningsProps = {warnings: readonly string[]};

/** What the stock says against the write-offs of a form. */
export function StockWarnings({warnings}: StockWarningsProps) {
  if (warnings.length === 0) return null;
  return (
    <WarnCard>
      {warnings.map(text => (
        <Body key={text}>{text}</Body>
      ))}
    </WarnCard>
  );
}

/** Goes on at once, or after a question where the stock says something against it. */
export function askDespite(
  warnings: readonly string[],
  proceed: {text: string; onPress: () => void},
  advice?: string,
): void {
  if (warnings.length === 0) {
    proceed.onPress();
    return;
  }
  const message = advice ? [...warnings, advice] : warnings;
  appAlert('Проверьте списание', message.join('\n\n'), [
    {text: 'Вернуться', style: 'cancel'},
    {...proceed, style: 'destructive'},
  ]);
}
