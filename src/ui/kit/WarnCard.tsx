import type {ReactNode} from 'react';
import {usePalette} from '#/ui/theme';
import {Card} from './Card';

type WarnCardProps = {
  /** False for a card that looks like any other, as once the doubt is settled. */
  when?: boolean;
  children: ReactNode;
};

/** A card that asks for a second look. */
export function WarnCard({when = true, children}: WarnCardProps) {
  const {warnBg, accent} = usePalette();
  return <Card style={when && {backgroundColor: warnBg, borderColor: accent}}>{children}</Card>;
}
