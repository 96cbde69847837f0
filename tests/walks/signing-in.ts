import type {Page} from '@playwright/test';
import {expect} from '@playwright/test';
import type {ControlledStandIn} from '../server/controls';
import {shown} from './opening';
import {button, field} from './steps';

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
      // The same data id goes into the check of the code and into the remembered sign-in.
      const dataId = identity.ensureDataId(appDb, seedDeps);
      const account = await keloClient().authVerify(number, code, dataId);
      identity.rememberSignIn(appDb, account, dataId, seedDeps);
    },
    [phone, standIn.lastCode(phone)] as const,
  );
}

export async function provePhone(
  page: Page,
  standIn: ControlledStandIn,
  phone: string,
  confirm: string,
) {
  await field(page, 'Номер телефона').fill(phone);
  await button(page, 'Прислать SMS').click();
  // Waits for the app to say that the SMS is sent; read sooner, the code could be missing or an
  // older one.
  await expect(shown(page, 'Отправили SMS с кодом из 4 цифр.')).toBeVisible();
  await field(page, 'Код').fill(standIn.lastCode(phone));
  await button(page, confirm).click();
}
