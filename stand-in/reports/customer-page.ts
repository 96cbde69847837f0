/*
 * Builds the HTML that a customer gets behind a report link: the report with an acceptance block
 * and a comment block at its foot, or a short page for a link that no longer works. Nothing is
 * stored here; each page is put together from the data handed in. A refused form arrives with its
 * reason and the typed values, and its own block shows both again while the other block stays as
 * usual. Names, comments and reasons go through escapeHtml before they enter the markup.
 */
import type {ReportModel} from '#/domain';
import {escapeHtml} from '#/reports/documents/escape-html';
import {renderReportHtml} from '#/reports/documents/report-page';
import type {ReportLinkStatus} from '#/server/formats/reports';
import {CUSTOMER_PAGE_STYLE} from './customer-page-style';

export interface FilledForm {
  /** Also the name of its place on the page. */
  part: 'acceptance' | 'comment';
  name: string;
  text: string;
}

export interface RefusedForm extends FilledForm {
  refusal: string;
}

type Answers = Omit<ReportLinkStatus, 'status'>;

const HEAD = `<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<style>${CUSTOMER_PAGE_STYLE}</style>`;

/**
 * The zone is fixed, so the server's own setting has no say: 21:30 UTC reads as 00:30 of the next
 * day.
 */
const MOSCOW_TIME = new Intl.DateTimeFormat('ru-RU', {
  dateStyle: 'short',
  timeStyle: 'short',
  timeZone: 'Europe/Moscow',
});

const moment = (timestamp: string) => `${MOSCOW_TIME.format(new Date(timestamp))} МСК`;

/** The report with what the customer has answered so far, and the forms for more. */
export function customerPage(model: ReportModel, answers: Answers, refused?: RefusedForm): string {
  // Hands the refusal to the form it belongs to: after a refused comment, own('acceptance') is
  // undefined and that form comes out blank.
  const own = (part: FilledForm['part']) => (refused?.part === part ? refused : undefined);
  const foot = acceptance(answers, own('acceptance')) + discussion(answers, own('comment'));
  return renderReportHtml(model, {head: HEAD, foot});
}

export function deadLinkPage(): string {
  return `<!DOCTYPE html>
<html lang="ru">
<meta charset="utf-8">
<title>Ссылка больше не действует</title>
${HEAD}
<body class="dead">
<h1>Ссылка больше не действует</h1>
<p>Попросите исполнителя прислать новую.</p>
</body>
</html>`;
}

function acceptance({accepted_by, accepted_at}: Answers, refused?: RefusedForm): string {
  // The time decides, not the name. Once it is set the form is gone, and the paragraph takes over
  // the same id, so the "#acceptance" fragment still finds its place.
  const content = accepted_at
    ? `<p id="acceptance" class="accepted" role="status">Работы приняты: ${escapeHtml(accepted_by ?? '')}, ${moment(accepted_at)}</p>`
    : form('acceptance', '<button>Принять работы</button>', refused);
  return `<h2>Приёмка</h2>\n${content}`;
}

function discussion({comments}: Answers, refused?: RefusedForm): string {
  const earlier = comments.map(
    ({author, text, created_at}) =>
      `<article><b>${escapeHtml(author)}</b> <time>${moment(created_at)}</time><p>${escapeHtml(text)}</p></article>`,
  );
  const rest = `<label>Комментарий<textarea name="text" rows="4" required>${escapeHtml(refused?.text ?? '')}</textarea></label>
<button class="plain">Отправить комментарий</button>`;
  return `<h2>Комментарии</h2>\n${earlier.join('\n')}\n${form('comment', rest, refused)}`;
}

/** Posts to the page's own address, and comes back to its own place on it. */
function form(part: FilledForm['part'], rest: string, refused?: RefusedForm): string {
  return `<form id="${part}" method="post" action="#${part}">
${refused ? `<p role="alert">${escapeHtml(refused.refusal)}</p>` : ''}
<input type="hidden" name="part" value="${part}">
<label>Ваше имя<input name="name" value="${escapeHtml(refused?.name ?? '')}" autocomplete="name" required></label>
${rest}
</form>`;
}
