import type {ReactNode} from 'react';
import {seedDeps} from '#/db/app-db';
import type {Database} from '#/db/database';
import type {SentReport} from '#/ledger/bills/sent-report-warning';
import {attempt} from '#/ui/errors/show-error';
import {useWorkspaceActions} from '#/ui/workspace/context';
import type {CorrectedLine} from './old-price';
import {askAboutOldPrice} from './old-price';
import {useObjectPriceOffer} from './useObjectPriceOffer';

type OldPriceQuestion = {
  /** To be called after every change of one price of an object. */
  askAbout: (line: CorrectedLine) => void;
  sheet: ReactNode;
};

export function useOldPriceQuestion(db: Database): OldPriceQuestion {
  const {router} = useWorkspaceActions();
  const {offer, sheet} = useObjectPriceOffer(db);
  const openReports = ([report, ...others]: readonly SentReport[]) => {
    if (!report) return;
    const {id, object_id: objectId} = report;
    if (others.length > 0) router.push({pathname: '/report/[objectId]', params: {objectId}});
    else router.push({pathname: '/report/[objectId]/[id]', params: {objectId, id}});
  };
  const askAbout = (line: CorrectedLine) => {
    const offerOthers = () => offer([line]);
    askAboutOldPrice(db, line, {deps: seedDeps, attempt, offerOthers, openReports});
  };
  return {askAbout, sheet};
}
