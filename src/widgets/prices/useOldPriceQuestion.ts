import type {ReactNode} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {CountedReport} from '#/ledger/bills/billing';
import type {PriceLine} from '#/ledger/prices/object-price-list';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import type {PriceUpdate} from '#/ledger/prices/work-types';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {CorrectedLine} from './old-price';
import {
  askAboutOldPrice,
  askAboutOldPrices,
  correctDefaultPrice,
  correctedSince,
  mistypedOnObjects,
  reportsRoute,
} from './old-price';
import {useObjectPriceOffer} from './useObjectPriceOffer';

type OldPriceQuestion = {
  /** To be called after every change of an object's prices but a whole new list; `done` after the last answer. */
  askAbout: (lines: readonly CorrectedLine[], done?: () => void) => void;
  /** After default prices have changed: offers them to objects, where a slip may stand in bills, too. */
  offerDefaults: (updates: readonly PriceUpdate[]) => void;
  /** Gives the default price list the price of the object. */
  correctDefault: (line: CorrectedLine) => void;
  /** After prices of the object were chosen and changed together; `before` is its price list till then. */
  askTogether: (objectId: string, before: readonly PriceLine[]) => void;
  /** Writes prices of the object, and asks about what they have changed. */
  askOnChange: <T>(objectId: string, write: () => T) => T;
  /** Lets a work be added to the object, which may give one that it has another price. */
  askAfter: <T>(objectId: string, add: () => Promise<T>) => Promise<T>;
  sheet: ReactNode;
};

export function useOldPriceQuestion(db: Database): OldPriceQuestion {
  const {router} = useWorkspaceActions();
  const {offer, sheet} = useObjectPriceOffer(db);
  const write = (line: CorrectedLine, done?: () => void) => ({
    deps: seedDeps,
    attempt,
    done,
    // The price was agreed for this object: which others take it over, the user says.
    offerOthers: (askOn: () => void) => offer([line], askOn, false),
    openReports(reports: readonly CountedReport[]) {
      done?.();
      router.push(reportsRoute(reports));
    },
  });
  const askAbout: OldPriceQuestion['askAbout'] = ([line, ...others], whenDone) => {
    if (!line) return whenDone?.();
    askAboutOldPrice(
      db,
      line,
      write(line, () => askAbout(others, whenDone)),
    );
  };
  const correctDefault = (line: CorrectedLine) => correctDefaultPrice(db, line, write(line));
  const offerDefaults: OldPriceQuestion['offerDefaults'] = updates => {
    const [update, ...others] = updates;
    if (!update) return;
    offer(updates, () => {
      if (others.length === 0) askAbout(mistypedOnObjects(db, update));
    });
  };
  const askTogether: OldPriceQuestion['askTogether'] = (objectId, before) => {
    const lines = correctedSince(db, objectId, before);
    if (lines.length > 1) askAboutOldPrices(db, lines, {deps: seedDeps, attempt});
    else askAbout(lines);
  };
  const askOnChange: OldPriceQuestion['askOnChange'] = (objectId, write) => {
    const before = listObjectPrice(db, objectId);
    const written = write();
    askAbout(correctedSince(db, objectId, before));
    return written;
  };
  const askAfter: OldPriceQuestion['askAfter'] = async (objectId, add) => {
    const before = listObjectPrice(db, objectId);
    const added = await add();
    askAbout(correctedSince(db, objectId, before));
    return added;
  };
  return {askAbout, offerDefaults, correctDefault, askTogether, askOnChange, askAfter, sheet};
}
