import type {BrowserContext, Page} from '@playwright/test';
import {test as plainTest} from '@playwright/test';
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
    const standIn = new ControlledStandIn({now: () => new Date().toISOString()});
    await provide(standIn);
    standIn.finish();
  },
  baseURL: async ({standIn}, provide) => {
    const {url, stop} = await serveOverHttp(standIn, builtApp(process.env.WALKS_DIR as string));
    await provide(url);
    await stop();
  },
  anotherPhone: async ({browser, baseURL}, provide) => {
    const contexts: BrowserContext[] = [];
    await provide(async () => {
      const context = await browser.newContext({baseURL});
      contexts.push(context);
      return context.newPage();
    });
    await Promise.all(contexts.map(context => context.close()));
  },
});
