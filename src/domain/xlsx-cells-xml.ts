/** The text between the name and the end of an opening tag, and what the element holds. */
export interface XmlElement {
  attributes: string;
  content: string;
}

/**
 * The elements of one name, in document order. A scan, not a parser: it builds no tree, reads every
 * character once and makes do with files that another program left half-broken.
 */
export function* elements(xml: string, name: string): Generator<XmlElement, undefined> {
  let from = 0;
  for (;;) {
    const start = tagStart(xml, `<${name}`, from);
    const end = start < 0 ? -1 : tagEnd(xml, start);
    if (end < 0) return;
    const attributes = xml.slice(start + name.length + 1, end);
    from = end + 1;
    if (attributes.endsWith('/')) {
      yield {attributes, content: ''};
      continue;
    }
    const close = tagStart(xml, `</${name}`, from);
    const content = close < 0 ? xml.slice(from) : xml.slice(from, close);
    from += content.length;
    yield {attributes, content};
  }
}

/** `<c` also begins `<cols>`: the name has to end there. */
function tagStart(xml: string, opening: string, from: number): number {
  let at = xml.indexOf(opening, from);
  while (at >= 0 && !/[\s/>]/.test(xml.charAt(at + opening.length))) {
    at = xml.indexOf(opening, at + 1);
  }
  return at;
}

/** A ">" inside an attribute does not end the tag. */
function tagEnd(xml: string, start: number): number {
  for (let at = start; at < xml.length; at++) {
    const char = xml.charAt(at);
    if (char === '>') return at;
    if (char === '"' || char === "'") {
      at = xml.indexOf(char, at + 1);
      if (at < 0) return -1;
    }
  }
  return -1;
}

const ATTRIBUTE = /(?:^|\s)([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

export function attribute(element: XmlElement, name: string): string | null {
  for (const [, key, quoted, apostrophed] of element.attributes.matchAll(ATTRIBUTE)) {
    if (key === name) return unescapeXml(quoted ?? apostrophed ?? '');
  }
  return null;
}

const ENTITIES = new Map([
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
  ['amp', '&'],
]);

/** In one pass, so that an escaped escape stays text. What is no character stays as written. */
export function unescapeXml(text: string): string {
  return text.replace(
    /&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi,
    (written, hex?: string, decimal?: string, entity?: string) => {
      if (entity) return ENTITIES.get(entity) ?? written;
      const code = hex ? parseInt(hex, 16) : Number(decimal);
      return isXmlCharacter(code) ? String.fromCodePoint(code) : written;
    },
  );
}

function isXmlCharacter(code: number): boolean {
  if (code < 0x20) return code === 9 || code === 10 || code === 13;
  return (
    code <= 0xd7ff || (code >= 0xe000 && code <= 0xfffd) || (code >= 0x10000 && code <= 0x10ffff)
  );
}
