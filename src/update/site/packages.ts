import {bytesToHex, utf8ToBytes} from '@noble/hashes/utils.js';
import type {AppVersion} from '#/content/app-version';
import {TeamDeadlineError, withDeadline} from '#/domain/waiting/deadline';
import {giveWay} from '#/domain/waiting/pause';
import type * as digest from '#/platform/digest';
import type * as files from '#/platform/files';
import type * as installer from '#/platform/installer';
import {FOREIGN_ADDRESS, isTrustedUpdateUrl} from './origin';

/** The request ends only when the user leaves the installer; a refusal comes sooner than this. */
const INSTALLER_WAIT_MS = 3000;
const PIECE_BYTES = 4 * 1024 * 1024;
const CACHE_FILE = /\/update-(\d+)\.apk(\.ok|\.part)?$/;

/** Android names this refusal by its class in some versions, and in words in others. */
const INSTALLER_OPEN = /ActivityAlreadyStarted|activity is already started/;

export type PackageDevice = typeof installer &
  typeof digest &
  Pick<
    typeof files,
    | 'cache'
    | 'exists'
    | 'fileIn'
    | 'listFiles'
    | 'moveFile'
    | 'openReader'
    | 'readBytes'
    | 'removeFile'
    | 'writeBytes'
  >;

type Build = Pick<AppVersion, 'code' | 'latest' | 'url' | 'sha256'>;

interface Watcher {
  /** From 0 to 1; null while the size is not given. */
  onProgress: (fraction: number | null) => void;
  onEnd?: () => void;
}

const markerOf = (uri: string) => `${uri}.ok`;
const markerText = ({code, latest, url}: Build) => `${code}|${latest}|${url}`;

/** The packages by which the build from the maker's site updates itself. */
export class Packages {
  private readonly runs = new Map<number, Promise<void>>();
  private readonly watchers = new Set<Watcher>();
  private lastPercent = -1;

  constructor(private readonly device: PackageDevice) {}

  /** Resolves once the installer has been requested; a failure's message is for the user. */
  readonly downloadAndInstall = (build: Build): Promise<void> => {
    const run = this.runs.get(build.code) ?? this.run(build).finally(() => this.end(build));
    this.runs.set(build.code, run);
    return run;
  };

  readonly isDownloading = (): boolean => this.runs.size > 0;

  readonly subscribeProgress = (onProgress: Watcher['onProgress'], onEnd?: Watcher['onEnd']) => {
    const watcher = {onProgress, onEnd};
    this.watchers.add(watcher);
    return () => void this.watchers.delete(watcher);
  };

  /** Of the installed build and those before it. */
  readonly cleanupDownloadedApks = async (installed: number | null): Promise<void> => {
    const {cache, listFiles, removeFile} = this.device;
    if (!cache || installed === null) return;
    await giveWay();
    try {
      for (const uri of listFiles(cache)) {
        if (Number(CACHE_FILE.exec(uri)?.[1]) <= installed) removeFile(uri);
      }
    } catch {
      // The next start tries again.
    }
  };

  private async run(build: Build): Promise<void> {
    if (!isTrustedUpdateUrl(build.url)) throw new Error(`${FOREIGN_ADDRESS} - не скачиваю.`);
    if (!build.sha256) {
      throw new Error('Сервер не прислал контрольную сумму обновления - не скачиваю.');
    }
    const uri = this.device.fileIn(this.device.cache, `update-${build.code}.apk`);
    if (!(await this.isComplete(uri, build))) await this.download(uri, build);
    this.report(1);
    // Android compares signers only when the package has the app's own id.
    if ((await this.digestOf(uri)) !== build.sha256) {
      this.discard(uri);
      throw new Error('Файл обновления повреждён или подменён - не устанавливаю.');
    }
    await this.install(uri);
  }

  private end({code}: Build): void {
    this.runs.delete(code);
    this.lastPercent = -1;
    for (const {onEnd} of [...this.watchers]) onEnd?.();
  }

  private async isComplete(uri: string, build: Build): Promise<boolean> {
    const {exists, readBytes} = this.device;
    if (!exists(uri) || !exists(markerOf(uri))) return false;
    return new TextDecoder().decode(await readBytes(markerOf(uri))) === markerText(build);
  }

  private async download(uri: string, build: Build): Promise<void> {
    const {downloadPackage, moveFile, removeFile, writeBytes} = this.device;
    const part = `${uri}.part`;
    this.discard(uri);
    removeFile(part);
    this.report(0);
    const status = await downloadPackage(build.url, part, (written, expected) =>
      this.report(expected > 0 ? written / expected : null),
    );
    if (status !== 200) {
      throw new Error(`Не скачалось (ответ сервера ${status ?? '-'}). Проверьте сеть и повторите.`);
    }
    await moveFile(part, uri);
    await writeBytes(markerOf(uri), utf8ToBytes(markerText(build)));
  }

  private discard(uri: string): void {
    this.device.removeFile(markerOf(uri));
    this.device.removeFile(uri);
  }

  /** The phone's own code takes only the whole, but a fraction of a second for what holds the script a minute. */
  private async digestOf(uri: string): Promise<string> {
    const file = await this.device.openReader(uri);
    try {
      const content = new Uint8Array(file.size);
      for (let at = 0; at < file.size; at += PIECE_BYTES) {
        if (at > 0) await giveWay();
        content.set(await file.read(at, Math.min(PIECE_BYTES, file.size - at)), at);
      }
      return bytesToHex(new Uint8Array(await this.device.sha256Digest(content)));
    } finally {
      file.close();
    }
  }

  private async install(uri: string): Promise<void> {
    try {
      await withDeadline(this.device.requestInstaller(uri), INSTALLER_WAIT_MS);
    } catch (error) {
      if (!(error instanceof TeamDeadlineError)) throw readableRefusal(error);
    }
  }

  private report(fraction: number | null): void {
    const percent = fraction === null ? -1 : Math.floor(fraction * 100);
    if (fraction !== null && fraction < 1 && percent === this.lastPercent) return;
    this.lastPercent = percent;
    for (const {onProgress} of [...this.watchers]) onProgress(fraction);
  }
}

function readableRefusal(error: unknown): unknown {
  if (!INSTALLER_OPEN.test(String(error))) return error;
  return new Error(
    'Установщик уже открыт. Если его не видно - перезапустите приложение и нажмите «Обновить» ещё раз.',
  );
}
