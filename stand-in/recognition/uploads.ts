/*
 * Turns an incoming form into a checked context and the parts that a model is given. Routes use
 * formWith for the usual shape and hand it the function that makes the parts. A file's kind is
 * told from its bytes, not from its name, and a wrong kind is refused with 415.
 */
import type {z} from 'zod';
import {clipFormat, isPdf, pictureType} from '../frame/file-kinds';
import type {Form, Incoming, Upload} from '../frame/incoming';
import {checked, MIB, parsedJson, readForm} from '../frame/incoming';
import {Refusal} from '../frame/refusal';
import type {Part} from '../model/model';
import {documentText} from './document-text';
import {words} from './recognise';

const FILE_BYTES = 10 * MIB;

/** The size of a request with so many files and its context. */
export function roomFor(files: number): number {
  // The extra share is for the context and the form's own markup: one file gives 20 MiB.
  return (files + 1) * FILE_BYTES;
}

export function uploads(form: Form, name: string, max = 1): Promise<Upload[]> {
  return form.uploads(name, {min: 1, max, maxBytes: FILE_BYTES});
}

/** How to read a form that holds a context and one file. */
export function formWith<C>(schema: z.ZodType<C>, partsOf: (form: Form) => Promise<Part[]>) {
  return {
    maxBytes: roomFor(1),
    // The context is checked before the parts are made, so with both at fault the refusal is about
    // the context.
    async read(incoming: Incoming) {
      const form = await readForm(incoming);
      return {context: contextOf(form, schema), parts: await partsOf(form)};
    },
  };
}

export function contextOf<C>(form: Form, schema: z.ZodType<C>): C {
  return checked(schema, parsedJson(form.fields.context, 'context'));
}

export async function spoken(form: Form): Promise<Part[]> {
  return (await uploads(form, 'audio')).map(clip);
}

export async function typedOrSpoken(form: Form): Promise<Part[]> {
  // Typed text wins over a recording sent along with it; a blank one counts as missing.
  const text = form.fields.text?.trim();
  return text ? [words(text)] : spoken(form);
}

function clip({bytes}: Upload): Part {
  const format = clipFormat(bytes);
  if (!format) throw new Refusal(415, 'Не получилось прочитать запись. Надиктуйте ещё раз.');
  // Those who transcribe go by the name's ending.
  return {kind: 'audio', name: `voice.${format.ending}`, type: format.type, bytes};
}

export function picture({name, bytes}: Upload): Part {
  const type = pictureType(bytes);
  if (!type) throw new Refusal(415, 'Фото должно быть в формате JPEG, PNG или WebP.');
  return {kind: 'picture', name, type, bytes};
}

export function pdf({name, bytes}: Upload): Part {
  if (!isPdf(bytes)) throw new Refusal(415, 'Документ должен быть в формате PDF.');
  return {kind: 'file', name, type: 'application/pdf', bytes};
}

/**
 * Whatever is neither a picture nor a PDF is taken for a document with text.
 */
export function anyDocument(file: Upload): Part {
  if (pictureType(file.bytes)) return picture(file);
  return isPdf(file.bytes) ? pdf(file) : words(documentText(file));
}
