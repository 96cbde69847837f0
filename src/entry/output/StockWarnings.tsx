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
