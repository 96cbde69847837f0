import {mkdtemp, rm} from 'node:fs/promises';
import {tmpdir} from 'node:os';
import path from 'node:path';
import type {BrowserContext, Page} from '@playwright/test';
import {chromium, test as plainTest} from '@playwright/test';
import {builtApp} from '../../stand-in/http/built-app';
import {ControlledStandIn} from '../server/controls';
import {serveOverHttp} from '../server/over-http';

export {expect} from '@playwright/test';

interface Fixtures {
  /** This walk's own server, shared by all its browsers. */
  standIn: ControlledStandIn;
  /** Opens a further browser with storage of its own: another phone. */
  anotherPhone: () => Promise<Page>;
}

export const test = plainTest.extend<Fixtures>({
  standIn: async ({}, provide) => {
    const standIn = new ControlledStandIn({now: () => byDay().toISOString()});
    await provide(standIn);
    standIn.finish();
  },
  baseURL: async ({standIn}, provide) => {
    const {url, stop} = await serveOverHttp(standIn, builtApp(process.env.WALKS_DIR as string));
    await provide(url);
    await stop();
  },
  context: async ({baseURL}, provide) => {
    const phone = await openPhone(baseURL);
    await provide(phone.context);
    await phone.close();
  },
  page: ({context}, provide) => provide(firstPage(context)),
  anotherPhone: async ({baseURL}, provide) => {
    const phones: Phone[] = [];
    await provide(async () => {
      const phone = await openPhone(baseURL);
      phones.push(phone);
      return firstPage(phone.context);
    });
    await Promise.all(phones.map(phone => phone.close()));
  },
});

interface Phone {
  context: BrowserContext;
  close: () => Promise<void>;
}

const ZONE = 'Europe/Moscow';

/** At night new records still stand on the day before, and on the first of a month in another month's figures. */
function byDay(): Date {
  const now = new Date();
  const hour = Number(now.toLocaleTimeString('en-GB', {timeZone: ZONE, hour: '2-digit'}));
  return hour < 5 ? new Date(now.getTime() + 5 * 3_600_000) : now;
}

/** Such a browser opens with a page. */
const firstPage = (context: BrowserContext) => context.pages()[0]!;

/** With a profile on the disk: without one Chromium keeps files in another process and is far slower. */
async function openPhone(baseURL: string | undefined): Promise<Phone> {
  const profile = await mkdtemp(path.join(tmpdir(), 'walk-'));
  const context = await chromium.launchPersistentContext(profile, {baseURL});
  const ahead = byDay().getTime() - Date.now();
  if (ahead > 1000) await context.addInitScript(setDateAhead, {ms: ahead, since: Date.now()});
  return {
    context,
    async close() {
      await context.close();
      await rm(profile, {recursive: true, force: true});
    },
  };
}

/** Runs in the page. Playwright's own clock would take its timers over, too, and the screens settle by those. */
function setDateAhead({ms, since}: {ms: number; since: number}): void {
  // The walk has set a day of its own.
  if (Math.abs(Date.now() - since) > 3_600_000) return;
  const now = Date.now.bind(Date);
  Date.now = () => now() + ms;
  globalThis.Date = new Proxy(Date, {
    construct: (date, given: [number]) =>
      given.length > 0 ? new date(...given) : new date(date.now()),
  });
}
