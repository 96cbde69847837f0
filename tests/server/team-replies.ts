/** The least that the server may say of each thing of team mode, with every default spelled out. */

export const uuid = (n: number) => `00000000-0000-7000-8000-${String(n).padStart(12, '0')}`;

/**
 * One id serves as record, member, object, space and material alike, so a test that must tell
 * these apart has to put in another `uuid(n)`.
 */
const id = uuid(1);
export const AT = '2025-03-01T09:00:00.000Z';
export const DAY = '2025-03-01';

export const member = {id, account_id: 2, name: null, revoked_at: null, objects: [id], pending: 0};
export const invite = {id, code: 'K7', objects: [id], expires_at: AT, name: null};

/**
 * The brigade's price is written out, not computed: changing `owner_price` or `value` in a test
 * leaves it at 150.
 */
export const rate = {
  work_type_id: id,
  name: 'Штроба',
  unit: 'м',
  owner_price: 300,
  objects: [],
  mode: 'share',
  value: 5000,
  brigade_price: 150,
  updated_at: null,
};

export const terms = {enabled: true, mode: 'member', modes: ['member'], objects: []};

/**
 * The part common to both views of a request; each export below adds what its side sees.
 */
const request = {
  id,
  object_id: id,
  kind: 'work',
  status: 'pending',
  date: DAY,
  total: 100,
  lines: [],
  decided_at: null,
  reject_reason: null,
};
/**
 * Added to the owner's version of a record to tell whose it is.
 */
const ofCrew = {member_id: id, brigade: null};

export const memberRequest = {...request, space_id: id};
export const ownerRequest = {...request, ...ofCrew, customer: false, files: [], created_at: AT};

/**
 * `as const` keeps the kind a literal type; otherwise it would widen to string.
 */
export const memberCommand = {
  id,
  object_id: id,
  kind: 'work' as const,
  date: DAY,
  items: [{ref: id, qty: 2}],
  note: '',
  customer: false,
  files: [],
};

const onObject = {id, space_id: id, object_id: id};

/**
 * The sums agree, 100 for works and 0 for materials making 100, so a test that changes one should
 * change the total.
 */
export const memberReport = {
  ...onObject,
  period_from: DAY,
  period_to: DAY,
  status: 'submitted',
  works_total: 100,
  materials_total: 0,
  total: 100,
  unpriced: 0,
  requests: [id],
  lines: [],
  submitted_at: AT,
  accepted_at: null,
  return_reason: null,
};
/**
 * Built from the member's version, so it keeps `space_id`, which `ownerRequest` lacks.
 */
export const ownerReport = {...memberReport, ...ofCrew};

export const memberPayout = {
  ...onObject,
  report_id: null,
  batch_id: null,
  amount: 100,
  pay_date: DAY,
  status: 'active',
  rev: 1,
  created_at: AT,
  updated_at: AT,
  cancelled_at: null,
  cancel_reason: null,
  note: '',
};
export const ownerPayout = {...memberPayout, ...ofCrew, created_via: 'phone'};

/**
 * The quantity is a fraction, so whole numbers can't be assumed.
 */
export const memberHandover = {
  ...onObject,
  kind: 'give',
  status: 'sent',
  rev: 0,
  lines: [{material_id: id, qty: 1.5}],
  created_at: AT,
};
export const ownerHandover = {...memberHandover, ...ofCrew};

/**
 * The balance fits the rest: 3 received and nothing returned or written off.
 */
export const givenRow = {
  object_id: id,
  material_id: id,
  in_transit: 0,
  received: 3,
  written_pending: 0,
  written_accepted: 0,
  returned_pending: 0,
  returned: 0,
  balance: 3,
};

export const portalClient = {user_agent: 'Firefox', ip_net: null};
export const portalRequest = {...portalClient, id, expires_at: AT, choices: [10, 42, 99]};
export const portalComputer = {...portalClient, id, created_at: AT, expires_at: AT};
