/*
 * Takes letters from the app, with an optional screenshot, and keeps them as a row plus a file.
 * The form is read and checked before the transaction opens; the row, the file and the notice to
 * whoever runs the server then follow inside it. A row's fields column holds the whole checked
 * form as JSON, and listLetters unpacks it again.
 */
import {z} from 'zod';
import type {Call, Family} from './frame/family';
import {route} from './frame/family';
import {pictureType} from './frame/file-kinds';
import type {Bytes} from './frame/files';
import type {Incoming} from './frame/incoming';
import {checked, MIB, readForm} from './frame/incoming';
import {Refusal} from './frame/refusal';
import type {Store} from './frame/store';

/**
 * The text is trimmed before its length is measured, so one of spaces alone is refused. A form
 * carries only strings, hence stringbool for can_reply.
 */
const FieldsSchema = z.object({
  text: z.string().trim().min(1).max(4000),
  screen: z.string().max(200),
  can_reply: z.stringbool(),
  app_version: z.string().max(200),
  device_model: z.string().max(200).optional(),
  client_id: z.string().min(1).max(64).optional(),
  support_id: z.string().max(64).optional(),
});
type Fields = z.infer<typeof FieldsSchema>;

interface Sent {
  fields: Fields;
  screenshot: Bytes | null;
}

export type Letter = Fields & {id: number; screenshot: Bytes | null};

/**
 * The file is a name in store.files, or null without a screenshot.
 */
interface Row {
  id: number;
  fields: string;
  file: string | null;
}

export const feedback: Family = {
  tables: `
    CREATE TABLE letters (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      client_id TEXT UNIQUE,
      account_id INTEGER REFERENCES accounts ON DELETE CASCADE,
      fields TEXT NOT NULL,
      file TEXT
    );`,
  routes: [
    route('POST /feedback', {
      access: 'device',
      maxBytes: 6 * MIB,
      read: readLetter,
      answer(call, sent) {
        const id = keepLetter(call, sent);
        call.tell(
          `Letter ${id}${sent.screenshot ? ', with a screenshot' : ''}:\n${sent.fields.text}`,
        );
        return {id};
      },
    }),
  ],
  forgetAccount({store}, accountId) {
    // The cascade takes the rows but not their files, so the names must be read while the rows
    // still exist.
    for (const {file} of store.all<Row>('SELECT * FROM letters WHERE account_id = ?', accountId)) {
      if (file) store.files.remove(file);
    }
  },
};

export function listLetters(store: Store): Letter[] {
  return store.all<Row>('SELECT * FROM letters ORDER BY id').map(({id, fields, file}) => ({
    id,
    ...(JSON.parse(fields) as Fields),
    screenshot: file ? store.files.read(file) : null,
  }));
}

async function readLetter(incoming: Incoming): Promise<Sent> {
  const form = await readForm(incoming);
  const fields = checked(FieldsSchema, form.fields);
  // The file's limit lies 1 MiB below that of the body, which leaves room for the other fields and
  // the form's own framing.
  const [upload] = await form.uploads('file', {max: 1, maxBytes: 5 * MIB});
  if (upload && !pictureType(upload.bytes)) {
    throw new Refusal(415, 'Скриншот должен быть в формате PNG, JPEG или WebP.');
  }
  return {fields, screenshot: upload?.bytes ?? null};
}

/** A letter sent again keeps its number, also from a phone that has become a new device meanwhile. */
function keepLetter({store, accountId}: Call<'device'>, {fields, screenshot}: Sent): number {
  const clientId = fields.client_id ?? null;
  // Without a client_id this compares with NULL, which matches no row in SQL, so such a letter is
  // always new.
  const earlier = store.get<Row>('SELECT * FROM letters WHERE client_id = ?', clientId);
  // The new row replaces the old one whole, screenshot included. If letter 7 comes again, its old
  // file goes, and the row is written anew under id 7; with no earlier row, the null id lets
  // SQLite assign one.
  if (earlier?.file) store.files.remove(earlier.file);
  return store.insert(
    'INSERT OR REPLACE INTO letters VALUES (?, ?, ?, ?, ?)',
    earlier?.id ?? null,
    clientId,
    accountId,
    JSON.stringify(fields),
    screenshot && store.files.keep(screenshot),
  );
}
