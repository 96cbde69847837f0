import type {ReactNode} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {CountedReport} from '#/ledger/bills/billing';
import {listObjectPrice} from '#/ledger/prices/object-price-list';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {CorrectedLine} from './old-price';
import {askAboutOldPrice, correctedSince} from './old-price';
import {useObjectPriceOffer} from './useObjectPriceOffer';

type OldPriceQuestion = {
  /** To be called after every change of an object's prices but a whole new list; `done` after the last answer. */
  askAbout: (lines: readonly CorrectedLine[], done?: () => void) => void;
  /** Writes prices of the object, and asks about what they have changed. */
  askOnChange: <T>(objectId: string, write: () => T) => T;
  /** Lets a work be added to the object, which may give one that it has another price. */
  askAfter: <T>(objectId: string, add: () => Promise<T>) => Promise<T>;
  sheet: ReactNode;
};

export function useOldPriceQuestion(db: Database): OldPriceQuestion {
  const {router} = useWorkspaceActions();
  const {offer, sheet} = useObjectPriceOffer(db);
  const openReports = ([report, ...others]: readonly CountedReport[]) => {
    if (!report) return;
    const {id, objectId} = report;
    if (others.length > 0) router.push({pathname: '/report/[objectId]', params: {objectId}});
    else router.push({pathname: '/report/[objectId]/[id]', params: {objectId, id}});
  };
  const askAbout: OldPriceQuestion['askAbout'] = ([line, ...others], whenDone) => {
    if (!line) return whenDone?.();
    const done = () => askAbout(others, whenDone);
    askAboutOldPrice(db, line, {
      deps: seedDeps,
      attempt,
      done,
      // The price was agreed for this object: which others take it over, the user says.
      offerOthers: () => offer([line], done, false),
      openReports(reports) {
        done();
        openReports(reports);
      },
    });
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
  return {askAbout, askOnChange, askAfter, sheet};
}
