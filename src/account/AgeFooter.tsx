/*
 * Shows the age note from the domain's texts in muted type.
 */
import {AGE_NOTE} from '#/domain/maker';
import {Muted} from '#/ui/kit/Text';

export function AgeFooter() {
  return <Muted>{AGE_NOTE}</Muted>;
}
