/*
 * Supplies the text of an update offer and a card that frames such an offer with a button to put
 * it off. Postponing is stored against the build code, not as a general switch.
 */
import type {ReactNode} from 'react';
import {appDb, seedDeps} from '#/db/app-db';
import {attempt} from '#/ui/errors/show-error';
import {Button} from '#/ui/kit/Button';
import {Card} from '#/ui/kit/Card';
import {Body, Muted} from '#/ui/kit/Text';
import {usePalette} from '#/ui/theme';
import {dismissUpdate} from './check';

export function Offer({title, notes}: {title: string; notes?: string}) {
  return (
    <>
      <Body bold>{title}</Body>
      {notes ? <Muted>{notes}</Muted> : null}
    </>
  );
}

type OfferBannerProps = {code: number; onDismissed: () => void; children: ReactNode};

/** The card around the offer of a build, with the way to put that build off. */
export function OfferBanner({code, onDismissed, children}: OfferBannerProps) {
  const {accent} = usePalette();
  // The parent hears of the dismissal only if attempt returns a truthy result; otherwise the
  // banner is not told to go.
  const putOff = () => {
    if (attempt(() => dismissUpdate(appDb, code, seedDeps))) onDismissed();
  };
  return (
    <Card style={{borderColor: accent}}>
      {children}
      <Button title="Позже" kind="secondary" onPress={putOff} />
    </Card>
  );
}
