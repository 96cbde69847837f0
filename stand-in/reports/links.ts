/*
 * Keeps the report links: a phone sends a report with photos, gets an address that ends in a
 * secret, and can later ask for the link's status or revoke it. The table holds a digest of the
 * secret, so keepReport is the one place that can give the address out. Customers reach a link by
 * its secret through activeLink, phones by its number, with isOwn deciding what they may do. The
 * status isn't stored but worked out at each request from the model and the expiry.
 */
import type {ReportModel} from '#/domain';
import {newestComments} from '#/ledger/bills/link-comments';
import type {ReportLink, ReportLinkStatus} from '#/server/formats/reports';
import type {Call, Family} from '../frame/family';
import {route} from '../frame/family';
import {pictureType} from '../frame/file-kinds';
import type {Bytes} from '../frame/files';
import type {Incoming} from '../frame/incoming';
import {checked, MIB, parsedJson, readForm} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import {digestOf, randomHex} from '../frame/secrets';
import type {Services} from '../frame/services';
import {secondsFromNow} from '../frame/services';
import type {Store} from '../frame/store';
import {SentModelSchema} from './model';

/** Where the customers' pages lie, at the root of the origin. */
export const LINK_PATH = '/r';

const LIFE_SECONDS = 30 * 24 * 60 * 60;
const MOST_PHOTOS = 12;
/**
 * With 12 photos of this size and 5 MIB for the rest, the whole request may take 185 MIB.
 */
const PHOTO_BYTES = 15 * MIB;

/**
 * Rows come from SELECT *, so at run time they also carry secret_digest, which this type leaves
 * out.
 */
export interface Link {
  id: number;
  device_id: number;
  /**
   * Null when the phone had no account, and also once the account has been deleted.
   */
  account_id: number | null;
  /** JSON; a revoked link has none. */
  model: string | null;
  expires_at: string;
  accepted_by: string | null;
  accepted_at: string | null;
}

interface Sent {
  model: ReportModel;
  photos: Bytes[];
  origin: string;
}

/** Reports that customers open in their browsers. Numbers are never used again: phones queue them. */
export const reportLinks: Family = {
  tables: `
    CREATE TABLE report_links (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      device_id INTEGER NOT NULL REFERENCES devices,
      account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
      secret_digest TEXT NOT NULL UNIQUE,
      model TEXT,
      expires_at TEXT NOT NULL,
      accepted_by TEXT,
      accepted_at TEXT
    );
    CREATE TABLE link_photos (link_id INTEGER NOT NULL REFERENCES report_links, file TEXT NOT NULL);
    CREATE TABLE link_comments (
      link_id INTEGER NOT NULL REFERENCES report_links,
      created_at TEXT NOT NULL,
      author TEXT NOT NULL,
      text TEXT NOT NULL,
      PRIMARY KEY (link_id, created_at)
    );`,
  routes: [
    route('POST /reports', {
      access: 'device',
      maxBytes: MOST_PHOTOS * PHOTO_BYTES + 5 * MIB,
      read: readReport,
      answer: keepReport,
    }),
    route('GET /reports/:id/status', {
      access: 'device',
      read: ({params}) => params.id ?? '',
      answer(call, id): ReportLinkStatus {
        const link = linkWithId(call.store, id);
        // An unknown number and somebody else's link get the same answer here.
        if (!link || !isOwn(call, link)) throw new Refusal(404, 'Ссылка не найдена.');
        const {accepted_by, accepted_at} = link;
        // Cut down for the phone; the customer's page takes the whole list from commentsOf.
        const comments = newestComments(commentsOf(call.store, link));
        return {status: statusOf(call, link), accepted_by, accepted_at, comments};
      },
    }),
    route('DELETE /reports/:id', {
      access: 'device',
      read: ({params}) => params.id ?? '',
      // A link that nobody can open is no refusal: the phone would ask again for ever.
      answer(call, id) {
        const link = linkWithId(call.store, id);
        if (!link) return;
        // An owner may revoke an expired link too, which takes away its model and photos.
        if (isOwn(call, link)) revoke(call.store, link);
        else if (statusOf(call, link) === 'active') throw new Refusal(403, 'Это чужая ссылка.');
      },
    }),
  ],
  forgetAccount({store}, accountId) {
    // Has to run while the account still exists: deleting it sets account_id to NULL, and this
    // query would then find none of its links.
    const links = store.all<Link>('SELECT * FROM report_links WHERE account_id = ?', accountId);
    for (const link of links) revoke(store, link);
  },
};

/** The link with that random part in its address, while a customer can open it. */
export function activeLink(services: Services, secret: string): Link | null {
  const link = services.store.get<Link>(
    'SELECT * FROM report_links WHERE secret_digest = ?',
    digestOf(secret),
  );
  return link && statusOf(services, link) === 'active' ? link : null;
}

/** The oldest first. */
export function commentsOf(store: Store, {id}: Link): ReportLinkStatus['comments'] {
  return store.all(
    'SELECT author, text, created_at FROM link_comments WHERE link_id = ? ORDER BY created_at',
    id,
  );
}

/** The names of their files, in the order in which they came. */
export function photosOf(store: Store, {id}: Link): string[] {
  return store
    .all<{file: string}>('SELECT file FROM link_photos WHERE link_id = ? ORDER BY rowid', id)
    .map(({file}) => file);
}

function linkWithId(store: Store, id: string): Link | undefined {
  return store.get<Link>('SELECT * FROM report_links WHERE id = ?', id);
}

function isOwn({deviceId, accountId}: Call<'device'>, link: Link): boolean {
  // Without the check for null, a phone with no account would own all links that have none.
  return link.device_id === deviceId || (accountId !== null && link.account_id === accountId);
}

function statusOf({clock}: Services, {model, expires_at}: Link): ReportLinkStatus['status'] {
  // Comes first, so a revoked link stays 'revoked' after its time has run out as well.
  if (model === null) return 'revoked';
  // Compared as text, so both times have to be written in the same sortable format. At the very
  // moment of expiry the link is already 'expired'.
  return expires_at > clock.now() ? 'active' : 'expired';
}

async function readReport(incoming: Incoming): Promise<Sent> {
  const form = await readForm(incoming);
  const model = checked(SentModelSchema, parsedJson(form.fields.payload, 'payload'));
  const uploads = await form.uploads('photos', {max: MOST_PHOTOS, maxBytes: PHOTO_BYTES});
  // Uploads that pictureType doesn't recognise are dropped without an error, and the report is
  // kept with the rest.
  return {
    // The model names its photos by their paths on the phone.
    model: {...model, photos: []},
    photos: uploads.map(({bytes}) => bytes).filter(pictureType),
    origin: incoming.url.origin,
  };
}

function keepReport(call: Call<'device'>, {model, photos, origin}: Sent): ReportLink {
  const {store, clock} = call;
  const secret = randomHex(32);
  const expires_at = secondsFromNow(clock, LIFE_SECONDS);
  const id = store.insert(
    `INSERT INTO report_links (device_id, account_id, secret_digest, model, expires_at)
     VALUES (?, ?, ?, ?, ?)`,
    call.deviceId,
    call.accountId,
    digestOf(secret),
    JSON.stringify(model),
    expires_at,
  );
  // The order of these inserts is the order of the photos: photosOf sorts by rowid, and the page
  // numbers them by it.
  for (const photo of photos) {
    store.run('INSERT INTO link_photos VALUES (?, ?)', id, store.files.keep(photo));
  }
  return {id, url: `${origin}${LINK_PATH}/${secret}`, expires_at};
}

function revoke(store: Store, link: Link): void {
  // The files go first, since their names are found through the rows deleted next. The link's own
  // row stays with its acceptance and comments, so the phone can still ask about it. A second call
  // finds no photos and changes nothing.
  for (const file of photosOf(store, link)) store.files.remove(file);
  store.run('DELETE FROM link_photos WHERE link_id = ?', link.id);
  store.run('UPDATE report_links SET model = NULL WHERE id = ?', link.id);
}
