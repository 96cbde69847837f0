import type {Money} from '#/domain';
import {pricePerUnit} from '#/domain';
import {TextLink} from '#/ui/kit/TextLink';

type OfferedPriceProps = {
  price: Money;
  unit: string;
  /** The price list that has it, if it is none of the day of the work. */
  source?: string | undefined;
  onTake: () => void;
};

/** Another price that a recorded work may have. */
export function OfferedPrice({price, unit, source = 'В те дни было', onTake}: OfferedPriceProps) {
  return (
    <TextLink
      title={`${source} ${pricePerUnit({price, unit})} - взять эту цену`}
      onPress={onTake}
    />
  );
}
