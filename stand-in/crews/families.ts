import type {Family} from '../frame/family';
import {agreements} from './agreements';
import {handovers} from './handovers';
import {invites} from './invites';
import {memberReports} from './member-reports';
import {memberRequests} from './member-requests';
import {members} from './members';
import {ownerReports} from './owner-reports';
import {ownerRequests} from './owner-requests';
import {payoutRoutes} from './payout-routes';
import {payouts} from './payouts';
import {rates} from './rates';
import {reports} from './reports';
import {requestFiles} from './request-files';
import {requests} from './requests';
import {settlement} from './settlement';
import {sharedObjects} from './shared-objects';
import {terms} from './terms';

/** Each route of these has a line in the table of callers in `access.test.ts`. */
export const CREW_FAMILIES: Family[] = [
  members,
  invites,
  agreements,
  rates,
  terms,
  sharedObjects,
  requestFiles,
  requests,
  memberRequests,
  ownerRequests,
  reports,
  memberReports,
  ownerReports,
  payouts,
  payoutRoutes,
  settlement,
  handovers,
];
