import type {Money} from '#/domain';
import {pricePerUnit} from '#/domain';
import {TextLink} from '#/ui/kit/TextLink';

type OfferedPriceProps = {
  price: Money;
  unit: string;
  /** It is the price list's, and none of the day of the work. */
  isListed?: boolean;
  onTake: () => void;
};

/** Another price that a recorded work may have. */
export function OfferedPrice({price, unit, isListed, onTake}: OfferedPriceProps) {
  const source = isListed ? 'В прайсе объекта' : 'В те дни было';
  return (
    <TextLink
      title={`${source} ${pricePerUnit({price, unit})} - взять эту цену`}
      onPress={onTake}
    />
  );
}
