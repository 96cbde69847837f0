import type {ReportMapping} from '#/content/report-templates';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import type {ReportModel} from '#/domain';
import {Listeners} from '#/domain/waiting/listeners';
import {XLSX_TYPE} from '#/reports/documents/workbook/xlsx-type';
import type {FileRef} from '#/server/client/requests';
import type {TemplateMapResult} from '#/server/formats/reports';
import {demoReportModel} from './demo-report';
import type {Template} from './templates';
import {replaceTemplate, saveTemplate} from './templates';

interface UploadState {
  /** The kept copy, under the name that the file had where it was picked. */
  file: FileRef | null;
  name: string;
  proposal: TemplateMapResult | null;
  /** Whether the user has seen the blank filled by this proposal. */
  previewed: boolean;
  /** What is going on, in the user's words. */
  busy: string | null;
}

interface UploadServices {
  pickDocuments(types: readonly string[]): Promise<{uri: string; name: string}[]>;
  keepFile(source: string, folder: string, extension: string): Promise<string>;
  deleteFile(uri: string | null | undefined): void;
  templateMap(file: FileRef): Promise<TemplateMapResult>;
  shareCustomXlsx(
    file: FileRef,
    mapping: ReportMapping,
    model: ReportModel,
    name: string,
  ): Promise<void>;
  tell(title: string, message: string): void;
  showError(error: unknown): void;
}

const XLSX_ENDING = /\.xlsx$/i;

export function canSave({previewed, name, busy}: UploadState): boolean {
  return previewed && name.trim() !== '' && !busy;
}

/** A blank from its pick to its saving. The copy of its file is either taken by a blank or deleted. */
export class TemplateUpload {
  private current: UploadState = {
    file: null,
    name: '',
    proposal: null,
    previewed: false,
    busy: null,
  };
  private isOver = false;
  private readonly listeners = new Listeners();

  constructor(
    private readonly db: Database,
    /** The blank that gets the file, when it isn't a new one. */
    readonly replaced: Template | null,
    private readonly deps: ServiceDeps,
    private readonly services: UploadServices,
  ) {}

  readonly state = (): UploadState => this.current;

  readonly subscribe = this.listeners.add;

  rename(name: string): void {
    this.change({name});
  }

  pick(): Promise<void> {
    const {services} = this;
    return this.step('Загружаю…', async () => {
      const [picked] = await services.pickDocuments([XLSX_TYPE, 'application/octet-stream']);
      if (!picked) return;
      if (!XLSX_ENDING.test(picked.name)) {
        return services.tell(
          'Ошибка',
          'Нужен файл Excel .xlsx (старый .xls пересохраните в .xlsx)',
        );
      }
      const uri = await services.keepFile(picked.uri, 'templates', 'xlsx');
      if (this.isOver) return services.deleteFile(uri);
      services.deleteFile(this.current.file?.uri);
      this.change({
        file: {uri, name: picked.name, type: XLSX_TYPE},
        name: this.replaced?.name ?? picked.name.replace(XLSX_ENDING, ''),
        proposal: null,
        previewed: false,
      });
    });
  }

  async map(): Promise<void> {
    const {file} = this.current;
    if (!file) return;
    await this.step('Размечаю бланк…', async () => {
      this.change({proposal: await this.services.templateMap(file), previewed: false});
    });
  }

  async preview(): Promise<void> {
    const {file, proposal, name} = this.current;
    if (!file || !proposal) return;
    await this.step('Собираю превью…', async () => {
      const model = demoReportModel(new Date(this.deps.now()));
      await this.services.shareCustomXlsx(file, proposal.mapping, model, `Превью ${name}`);
      this.change({previewed: true});
    });
  }

  /** Acts once. When it raises, all stays as it was. */
  save(): void {
    const {db, replaced, deps, current} = this;
    const {file, proposal, name} = current;
    if (this.isOver || !file || !proposal || !canSave(current)) return;
    const mapped = {source_file_uri: file.uri, mapping: proposal.mapping};
    if (replaced) {
      const previous = replaceTemplate(db, replaced.id, mapped, deps);
      if (previous !== file.uri) this.services.deleteFile(previous);
    } else {
      saveTemplate(db, {name, ...mapped}, deps);
    }
    this.isOver = true;
  }

  /** The screen is left, in whichever way. */
  close(): void {
    if (!this.isOver) this.services.deleteFile(this.current.file?.uri);
    this.isOver = true;
  }

  private async step(busy: string, work: () => Promise<void>): Promise<void> {
    if (this.isOver || this.current.busy) return;
    this.change({busy});
    try {
      await work();
    } catch (error) {
      // A request that outlives the screen has lost its file, and nobody waits for it.
      if (!this.isOver) this.services.showError(error);
    } finally {
      this.change({busy: null});
    }
  }

  private change(changed: Partial<UploadState>): void {
    this.current = {...this.current, ...changed};
    this.listeners.tell();
  }
}
