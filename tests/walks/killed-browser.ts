import {mkdtempSync} from 'node:fs';
import {tmpdir} from 'node:os';
import path from 'node:path';
import {chromium} from '@playwright/test';
import {openApp} from './opening';

/** Each call opens the app in a browser with the same profile on the disk, which can be killed. */
export function launcherOfOneProfile(baseURL: string | undefined) {
  const profile = mkdtempSync(path.join(tmpdir(), 'killed-browser-'));
  return async () => {
    const options = {baseURL, executablePath: process.env.CHROMIUM as string};
    const context = await chromium.launchPersistentContext(profile, options);
    const page = await context.newPage();
    await openApp(page);
    const session = await context.browser()!.newBrowserCDPSession();
    const {processInfo} = await session.send('SystemInfo.getProcessInfo');
    const kill = () =>
      process.kill(processInfo.find(({type}) => type === 'browser')!.id, 'SIGKILL');
    return {context, page, kill};
  };
}
