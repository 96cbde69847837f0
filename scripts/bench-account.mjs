/** A user with an account, for the benchmarks of `npm run bench` that start the app as he does. */
import {terminalStandIn} from './serve.mjs';

/** A stand-in, and the way through the account screen to be signed in at it. */
export function accountServer() {
  let deliver;
  const standIn = terminalStandIn(undefined, ({code}) => deliver(code));
  async function signIn(page, url) {
    const code = new Promise(resolve => (deliver = resolve));
    const press = name => page.getByRole('button', {name, exact: true}).click();
    await page.goto(`${url}/account`);
    await page.getByLabel('Номер телефона').fill('9001234567');
    await press('Прислать SMS');
    await page.getByLabel('Код', {exact: true}).fill(await code);
    await press('Подтвердить');
    await page.getByText('Способы входа').waitFor();
  }
  return {standIn, signIn};
}
