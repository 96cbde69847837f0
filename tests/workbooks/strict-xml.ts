/** An element of a document; its text is what stands directly in it. */
export interface XmlNode {
  name: string;
  attributes: Record<string, string>;
  children: XmlNode[];
  text: string;
}

const NO_CHARACTER = /[^\t\n\r\u0020-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/u;
/**
 * Only this exact spelling is stripped. Any other declaration stays in the body, where no token
 * can start with `<?`, so parsing fails.
 */
const DECLARATION = /^<\?xml version="1\.0" encoding="UTF-8"( standalone="yes")?\?>\n?/;
/**
 * Sticky, so each match must begin where the last one ended and no stray character is skipped.
 */
const TOKEN = /<(\/?)([A-Za-z_][\w:.-]*)((?:\s+[\w:]+="[^"<]*")*)\s*(\/?)>|[^<]+/gy;
const ENTITIES: Record<string, string> = {lt: '<', gt: '>', quot: '"', amp: '&'};

/** The root of a well-formed document; anything else fails, as it does in a spreadsheet program. */
export function parseStrictXml(xml: string): XmlNode {
  if (NO_CHARACTER.test(xml)) throw new Error('Holds what is no XML character');
  const body = xml.replace(DECLARATION, '');
  const document: XmlNode = {name: '', attributes: {}, children: [], text: ''};
  // The path of unclosed elements, innermost last. The nameless holder at the bottom matches no
  // closing tag, so one tag too many fails too.
  const open = [document];
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < body.length) {
    // Kept for the message, since a failed match resets `lastIndex` to 0.
    const at = TOKEN.lastIndex;
    const [text, closes, name, attributes, empty] = TOKEN.exec(body) ?? [];
    const parent = open.at(-1)!;
    if (text === undefined) throw new Error(`No XML: ${body.slice(at, at + 40)}`);
    if (name === undefined) {
      parent.text += unescaped(text);
    } else if (closes) {
      if (open.pop()!.name !== name) throw new Error(`</${name}> closes <${parent.name}>`);
    } else {
      const node = {name, attributes: attributesOf(attributes!), children: [], text: ''};
      parent.children.push(node);
      if (!empty) open.push(node);
    }
  }
  const [root, ...others] = document.children;
  // Empty input has no root, and even a line break after the root counts as text and fails.
  if (!root || open.length > 1 || others.length > 0 || document.text)
    throw new Error('No one root');
  return root;
}

function attributesOf(text: string): Record<string, string> {
  const found: Record<string, string> = {};
  for (const [, name, value] of text.matchAll(/([\w:]+)="([^"]*)"/g)) {
    if (name! in found) throw new Error(`Two attributes ${name}`);
    found[name!] = unescaped(value!);
  }
  return found;
}

function unescaped(text: string): string {
  // One pass, so `&amp;lt;` becomes `&lt;` and not `<`. In `&#10;` only the ampersand matches,
  // without a name, and that throws.
  return text.replace(/&(?:(\w+);)?/g, (written, name?: string) => {
    const char = ENTITIES[name ?? ''];
    if (char === undefined) throw new Error(`Bare ampersand: ${written}`);
    return char;
  });
}
