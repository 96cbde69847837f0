/*
 * Builds the calls for signing in, consent, the account itself and the source question on top of a
 * given pipeline. Calls whose answer matters go through ask with a schema; the others go through
 * tell with only a path and a request. Names in camel case become the server's snake case here, as
 * dataId becomes data_id.
 */
import type {ConsentEvent, PhoneChannel} from '#/server/formats/account';
import {
  AuthAccountResponseSchema,
  AuthCodeSentSchema,
  MaxLoginStartSchema,
  MaxLoginStatusSchema,
  SourceStatusSchema,
} from '#/server/formats/account';
import type {Pipeline} from './pipeline';
import {GET, POST, postJson} from './requests';

export function accountCalls({ask, tell}: Pipeline) {
  // Shared by the calls that end with an account: takes it out of the response, so callers never
  // see the wrapper. A failed request rejects before that.
  const accountAfter = async (path: string, record: object) =>
    (await ask(AuthAccountResponseSchema, path, postJson(record))).account;

  return {
    authRequest: (phone: string, channel: PhoneChannel) =>
      ask(AuthCodeSentSchema, '/auth/request', postJson({phone, channel})),
    authVerify: (phone: string, code: string, dataId: string) =>
      accountAfter('/auth/verify', {phone, code, data_id: dataId}),
    // Sends no data id, unlike signing in by phone with authVerify.
    authChangePhone: (phone: string, code: string) =>
      accountAfter('/auth/change-phone', {phone, code}),

    emailRequest: (email: string) =>
      ask(AuthCodeSentSchema, '/auth/email/request', postJson({email})),
    emailVerify: (email: string, code: string, dataId: string) =>
      accountAfter('/auth/email/verify', {email, code, data_id: dataId}),
    emailBind: (email: string, code: string) => accountAfter('/auth/email/bind', {email, code}),

    authMaxStart: () => ask(MaxLoginStartSchema, '/auth/max/start', postJson({})),
    // Asks about the login that the token names, and passes the data id along as the code logins
    // do.
    authMaxStatus: (token: string, dataId: string) =>
      ask(MaxLoginStatusSchema, '/auth/max/status', postJson({token, data_id: dataId})),

    authClaimData: (dataId: string) => accountAfter('/auth/claim-data', {data_id: dataId}),
    authConsent: (kind: string, version: number, event: ConsentEvent) =>
      tell('/auth/consent', postJson({kind, version, event})),
    authLogout: () => tell('/auth/logout', POST),
    // The confirm text goes to the server as given; nothing is checked here.
    authDeleteAccount: (confirm: string) => tell('/auth/delete-account', postJson({confirm})),

    sourceStatus: () => ask(SourceStatusSchema, '/account/source', GET),
    // A missing or empty note is left out of the body altogether: an answer without one sends only
    // heard.
    sourceAnswer: (heard: string, note?: string) =>
      tell('/account/source', postJson({heard, ...(note && {note})})),
  };
}
