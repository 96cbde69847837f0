/*
 * Serves the customer's side of a report link: shows the page and its photos, and takes an
 * acceptance or a comment. Requests with a secret go through visit, which looks the link up anew
 * and answers with the 404 page unless it is active, so the handlers behind it can count on a live
 * link. A refused form comes back as the page with status 422 and what was typed; a form that is
 * taken is stored first and then redirected to the page, which reads the answers afresh.
 */
import type {ReportModel} from '#/domain';
import type {Family} from '../frame/family';
import {route} from '../frame/family';
import {pictureType} from '../frame/file-kinds';
import type {Incoming} from '../frame/incoming';
import {MIB, readForm} from '../frame/incoming';
import type {Services} from '../frame/services';
import type {FilledForm, RefusedForm} from './customer-page';
import {customerPage, deadLinkPage} from './customer-page';
import type {Link} from './links';
import {activeLink, commentsOf, LINK_PATH, photosOf} from './links';

const LONGEST_NAME = 100;
const LONGEST_COMMENT = 2000;
const MOST_COMMENTS = 200;

/** The page shares its origin with the owner's books, and its address is all that guards it. */
const GUARDS = {
  'Content-Security-Policy':
    "default-src 'none'; img-src 'self'; style-src 'unsafe-inline'; form-action 'self'; base-uri 'none'; frame-ancestors 'none'",
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  'Referrer-Policy': 'no-referrer',
};

/** What a customer can do with a link: read the report, accept it and comment on it. */
export const customerVisits: Family = {
  routes: [],
  pages: [
    route(`GET ${LINK_PATH}/:secret`, {
      access: 'anyone',
      read: secretOf,
      answer: (services, secret) => visit(services, secret, link => show(services, link, secret)),
    }),
    route(`GET ${LINK_PATH}/:secret/photos/:number`, {
      access: 'anyone',
      // Text that is no number gives NaN, and an index of NaN finds no file, so photo answers with
      // the dead page, as it does for 0.
      read: incoming => ({secret: secretOf(incoming), number: Number(incoming.params.number)}),
      answer: (services, {secret, number}) =>
        visit(services, secret, link => photo(services, link, number)),
    }),
    route(`POST ${LINK_PATH}/:secret`, {
      access: 'anyone',
      maxBytes: MIB,
      read: async incoming => ({secret: secretOf(incoming), form: await readFilled(incoming)}),
      answer: (services, {secret, form}) =>
        visit(services, secret, link => {
          const refusal = (form.part === 'acceptance' ? accept : comment)(services, link, form);
          if (refusal) return show(services, link, secret, {...form, refusal});
          // A 303 makes the browser fetch the page with GET, so reloading it doesn't post the form
          // again.
          const Location = `${LINK_PATH}/${secret}#${form.part}`;
          return new Response(null, {status: 303, headers: {...GUARDS, Location}});
        }),
    }),
    route(`GET ${LINK_PATH}/*`, {access: 'anyone', answer: deadLink}),
  ],
};

function secretOf({params}: Incoming): string {
  return params.secret ?? '';
}

function visit(services: Services, secret: string, answer: (link: Link) => Response): Response {
  const link = activeLink(services, secret);
  return link ? answer(link) : deadLink();
}

function deadLink(): Response {
  return page(deadLinkPage(), 404);
}

function page(html: string, status: number): Response {
  const headers = {...GUARDS, 'Content-Type': 'text/html; charset=utf-8'};
  return new Response(html, {status, headers});
}

function show({store}: Services, link: Link, secret: string, refused?: RefusedForm): Response {
  const photos = photosOf(store, link).map(
    (_, index) => `${LINK_PATH}/${secret}/photos/${index + 1}`,
  );
  // An active link has a model, since statusOf calls one without it revoked. The photos from the
  // database replace the model's own list, numbered from 1 as photo expects them.
  const model = {...(JSON.parse(link.model!) as ReportModel), photos};
  const {accepted_by, accepted_at} = link;
  const answers = {accepted_by, accepted_at, comments: commentsOf(store, link)};
  return page(customerPage(model, answers, refused), refused ? 422 : 200);
}

function photo({store}: Services, link: Link, number: number): Response {
  const file = photosOf(store, link)[number - 1];
  if (!file) return deadLink();
  const bytes = store.files.read(file);
  return new Response(bytes, {headers: {...GUARDS, 'Content-Type': pictureType(bytes)!}});
}

async function readFilled(incoming: Incoming): Promise<FilledForm> {
  const {part, name = '', text = ''} = (await readForm(incoming)).fields;
  // Any part but 'acceptance' counts as a comment. Control characters become spaces, but the text
  // keeps its line feeds: "a\r\nb" turns into "a \nb". Trimming comes last, so a name of nothing
  // but control characters ends up empty and is refused.
  return {
    part: part === 'acceptance' ? part : 'comment',
    name: name.replace(/\p{Cc}/gu, ' ').trim(),
    text: text.replace(/(?!\n)\p{Cc}/gu, ' ').trim(),
  };
}

function nameRefusal(name: string): string | null {
  if (!name) return 'Укажите своё имя.';
  // Spreading counts code points, so an emoji of two UTF-16 units is one sign here.
  return [...name].length > LONGEST_NAME ? `Имя - не длиннее ${LONGEST_NAME} знаков.` : null;
}

function textRefusal(text: string): string | null {
  if (!text) return 'Напишите комментарий.';
  return [...text].length > LONGEST_COMMENT
    ? `Комментарий - не длиннее ${LONGEST_COMMENT} знаков.`
    : null;
}

/** Gives the reason when it is refused. The first acceptance stays. */
function accept({store, clock}: Services, link: Link, {name}: FilledForm): string | null {
  // A later acceptance isn't refused: null leads to the usual redirect, and the page shows the
  // first name. As this comes before the name check, even an empty name passes then.
  if (link.accepted_at) return null;
  const refusal = nameRefusal(name);
  if (refusal) return refusal;
  store.run(
    'UPDATE report_links SET accepted_by = ?, accepted_at = ? WHERE id = ?',
    name,
    clock.now(),
    link.id,
  );
  return null;
}

/** Gives the reason when it is refused. */
function comment({store, clock}: Services, link: Link, {name, text}: FilledForm): string | null {
  const earlier = commentsOf(store, link);
  if (earlier.length >= MOST_COMMENTS) {
    return `К этому отчёту уже оставлено ${MOST_COMMENTS} комментариев - больше нельзя.`;
  }
  const refusal = nameRefusal(name) ?? textRefusal(text);
  if (refusal) return refusal;
  // The phone tells comments apart by their times.
  const last = earlier.at(-1);
  // At least a millisecond after the newest comment, as link_id and created_at together are the
  // primary key. If the last one is at 12:00:00.000 and the clock still says so, this one gets
  // 12:00:00.001. The ISO text sorts by time, which commentsOf relies on.
  const moment = Math.max(Date.parse(clock.now()), last ? Date.parse(last.created_at) + 1 : 0);
  const created_at = new Date(moment).toISOString();
  store.run('INSERT INTO link_comments VALUES (?, ?, ?, ?)', link.id, created_at, name, text);
  return null;
}
