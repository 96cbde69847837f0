import {expect, test} from './fixtures';
import {openTabs} from './opening';

declare global {
  /** Lets the browser take the step back that it was asked for. */
  var follow: () => Promise<unknown>;
}

/** Runs in the page: the next step back is answered on demand, and later than the router expects. */
function delayNextStep(): void {
  const go = history.go.bind(history);
  history.go = steps => {
    history.go = go;
    const overdue = new Promise(resolve => setTimeout(resolve, 200));
    globalThis.follow = async () => {
      await overdue;
      go(steps);
      await new Promise(resolve => addEventListener('popstate', resolve, {once: true}));
    };
  };
}

test('a form stays open when the browser is late to follow the return before it', async ({
  page,
}) => {
  const name = page.getByLabel('Название *');
  const open = page.getByRole('button', {name: /Новый объект|Создать объект/}).first();
  await openTabs(page);
  await page.getByRole('tab', {name: 'Объекты'}).click();
  await open.click();
  await expect(page).toHaveURL(/\/object\/new$/);

  await page.evaluate(delayNextStep);
  await page.getByRole('button', {name: 'Назад'}).click();
  await open.click();
  await name.fill('Дом');
  await page.evaluate(() => follow());
  await expect(page).toHaveURL(/\/object\/new$/);
  await expect(name).toHaveValue('Дом');

  await name.fill('');
  await page.goBack();
  await expect(name).toBeHidden();
  await expect(page.getByRole('tab', {name: 'Объекты'})).toHaveAttribute('aria-selected', 'true');
});
