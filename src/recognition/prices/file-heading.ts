import {capitalized} from '#/domain';

const COPY_NUMBER = /\(\d+\)/g;
/** Dates and years. */
const STAMPS = /\d+(?:[.\-: ]\d+)+|\d{4,}/g;
const MONTH =
  /(?<!\p{L})(?:\d+ )?(?:(?:январ|феврал|апрел|июн|июл|сентябр|октябр|ноябр|декабр)[ьяе]|(?:март|август)[ае]?|ма[йяе]|янв|фев|апр|авг|сент?|окт|ноя|дек)(?!\p{L})/giu;
/** Cameras and messengers call their files so. */
const MADE_UP = /^[^а-яё]*\d[^а-яё]*$/i;
/** What kind of file it is, or that it is another version of one. */
const LIST_WORD =
  /^(?:прайс\p{L}*|цен[аы]?|расцен\p{L}+|стоимость|смет[аы]|списо?к|лист|таблица|документ|книга|файл|скан|фото|снимок|экрана|изображение|стр|страница|копия|нов(?:ый|ая|ое|ые)|г|год|price|list|sheet|book|doc|document|file|scan|img|image|photo|copy|new|whatsapp)$/iu;
/** What says nothing in front of a heading («Цены на работы …») or behind it. */
const LEAD = /^(?:(?:на|по|для|от|с|в|за|и|of|работ[аы]?|услуг[аи]?)(?: |$))+/i;
const TAIL = /(?:(?:^| )(?:на|по|для|от|с|в|за|и|\d+))+$/i;

/** A file called «Потолок» is the page of that heading, and so is «Прайс на потолок, май (1)». */
export function headingInName(file = ''): string | null {
  const name = file.replace(/\.[^.]*$/, '').replace(COPY_NUMBER, ' ');
  if (MADE_UP.test(name)) return null;
  const heading = name
    .replace(/_/g, ' ')
    .replace(STAMPS, ' ')
    .replace(MONTH, ' ')
    .split(/[^\p{L}\d]+|(?<=\p{L})(?=\d)/u)
    .filter(word => word !== '' && !LIST_WORD.test(word))
    .join(' ')
    .replace(LEAD, '')
    .replace(TAIL, '');
  return heading === '' ? null : capitalized(heading);
}
