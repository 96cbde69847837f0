import {and, asc, eq, isNull} from 'drizzle-orm';
import type {ReportMapping} from '#/content/report-templates';
import {ReportMappingSchema} from '#/content/report-templates';
import {changeRow} from '#/db/change-row';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {stamp} from '#/db/deps';
import {DomainError} from '#/db/domain-error';
import {findRow} from '#/db/find-row';
import {reportTemplates} from '#/db/schema/records';
import {storedJson} from '#/db/stored-json';

/** A spreadsheet kept on the phone, and where a report goes in it. */
interface MappedFile {
  source_file_uri: string;
  mapping: ReportMapping;
}

/** A customer's own form, which the server fills with a report. */
export interface Template extends MappedFile {
  id: string;
  name: string;
}

/** Leaves out what the server couldn't fill. */
export function listTemplates(db: Database): Template[] {
  return db
    .select()
    .from(reportTemplates)
    .where(and(isNull(reportTemplates.deleted_at), eq(reportTemplates.render_mode, 'server')))
    .orderBy(asc(reportTemplates.name))
    .all()
    .flatMap(({id, name, source_file_uri, mapping_json}) => {
      const mapping = ReportMappingSchema.safeParse(storedJson(mapping_json)).data;
      return source_file_uri && mapping ? [{id, name, source_file_uri, mapping}] : [];
    });
}

function nameToStore(typed: string): string {
  const name = typed.trim();
  if (!name) throw new DomainError('Назовите шаблон, например по заказчику');
  return name;
}

function fileToStore({source_file_uri, mapping}: MappedFile) {
  return {source_file_uri, mapping_json: JSON.stringify(ReportMappingSchema.parse(mapping))};
}

export function saveTemplate(db: Database, input: Omit<Template, 'id'>, deps: ServiceDeps): string {
  const row = {name: nameToStore(input.name), ...fileToStore(input), ...stamp(deps)};
  db.insert(reportTemplates)
    .values({...row, render_mode: 'server'})
    .run();
  return row.id;
}

/** The file is the caller's to delete. */
export function deleteTemplate(db: Database, id: string, deps: ServiceDeps): void {
  const now = deps.now();
  changeRow(db, reportTemplates, id, {deleted_at: now, updated_at: now});
}

export function renameTemplate(db: Database, id: string, name: string, deps: ServiceDeps): void {
  changeRow(db, reportTemplates, id, {name: nameToStore(name), updated_at: deps.now()});
}

/** Gives the file that the blank had before, which is the caller's to delete. */
export function replaceTemplate(
  db: Database,
  id: string,
  file: MappedFile,
  deps: ServiceDeps,
): string | null {
  const row = findRow(db, reportTemplates, id);
  if (!row || row.deleted_at) throw new DomainError('Бланк уже удалён');
  changeRow(db, reportTemplates, id, {...fileToStore(file), updated_at: deps.now()});
  return row.source_file_uri;
}
