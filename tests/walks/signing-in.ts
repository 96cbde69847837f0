import type {Page} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';

/** Signs the open app in by a code, without the account screen. */
export async function signIn(
  page: Page,
  standIn: ControlledStandIn,
  phone = '+79001234567',
): Promise<void> {
  await page.evaluate(number => app.keloClient().authRequest(number, 'sms'), phone);
  await page.evaluate(
    async ([number, code]) => {
      const {appDb, identity, keloClient, seedDeps} = app;
      const dataId = identity.ensureDataId(appDb, seedDeps);
      const account = await keloClient().authVerify(number, code, dataId);
      identity.rememberSignIn(appDb, account, dataId, seedDeps);
    },
    [phone, standIn.lastCode(phone)] as const,
  );
}
