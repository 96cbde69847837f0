/** Text copied from a PDF can bring such characters; one makes a workbook unreadable. */
const NOT_XML = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu;

const ENTITIES: Record<string, string> = {'&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;'};

export function writableText(text: string): string {
  return text.replace(NOT_XML, '');
}

/** Text as it may stand in XML and HTML, also in double quotes. */
export function markupText(text: string): string {
  return writableText(text).replace(/[&<>"]/g, char => ENTITIES[char]!);
}
