/*
 * Builds the HTML pages that a computer's browser sees when it sends price lists: the upload form,
 * with or without a refusal above it, and the confirmation. Both go through `page`, which adds the
 * frame, the style and the status.
 */
import {markupText} from '#/reports/documents/workbook/markup-text';

const STYLE = `
  :root { color-scheme: light dark; font: 18px/1.5 system-ui, sans-serif; }
  body { max-width: 30em; margin: 3em auto; padding: 0 1em; }
  label, input { display: block; }
  label { margin: 1.2em 0; }
  input, button { font: inherit; padding: 0.4em 0.8em; }
  [type=file] { padding-left: 0; }
  [role=alert] { color: #d33; }`;

/** `code` is what was typed before a refusal. */
export function uploadPage(refusal?: {status: number; message: string}, code = ''): Response {
  // The message and the typed code can hold what a visitor sent, so both pass through markupText
  // before they enter the HTML.
  const alert = refusal ? `<p role="alert">${markupText(refusal.message)}</p>` : '';
  const form = `
    <form method="post" enctype="multipart/form-data">
      <label>Код с телефона
        <input name="code" value="${markupText(code)}" inputmode="numeric" autocomplete="off" required>
      </label>
      <label>Файлы прайса: до 10, каждый до 10 МБ
        <input name="files" type="file" multiple required>
      </label>
      <button>Отправить</button>
      <p>Разбор может занять около минуты.</p>
    </form>`;
  // Without a refusal the status is undefined, and the default of `page` makes it 200.
  return page(alert + form, refusal?.status);
}

export function sentPage(): Response {
  return page('<p role="status">Готово. Проверьте и сохраните прайс на телефоне.</p>');
}

/**
 * `content` is inserted as it is, so callers escape whatever isn't their own markup.
 */
function page(content: string, status = 200): Response {
  const html = `<!doctype html>
    <html lang="ru">
      <meta name="viewport" content="width=device-width, initial-scale=1">
      <title>Прайс с компьютера</title>
      <style>${STYLE}</style>
      <h1>Прайс с компьютера</h1>
      ${content}
    </html>`;
  return new Response(html, {status, headers: {'Content-Type': 'text/html; charset=utf-8'}});
}
