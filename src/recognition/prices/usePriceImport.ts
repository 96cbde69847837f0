/*
 * Brings a price list to a plan the user can review, either from files read here piece by piece or
 * from an import session watched for its result. Both ways end in `open`, which leaves a review
 * that is already open untouched. The reading lives in a ref because it changes in place, and
 * `progress` is the state that makes the screen follow it. `useOpenImport` stores the review, or
 * the plan of what has been read so far when there is none.
 */
import {useEffect, useRef, useState} from 'react';
import {appDb} from '#/db/app-db';
import type {Database} from '#/db/database';
import {mayBeActive} from '#/platform/app-state';
import {readBytes} from '#/platform/files';
import {isOnline} from '#/platform/network';
import {buildPriceImportContext} from '#/recognition/contexts';
import {fetchPendingImports, markImportConsumed} from '#/server/attention/price-imports';
import type {FileRef} from '#/server/client/requests';
import {keloClient} from '#/server/clients';
import type {ImportSession, PriceImportResult} from '#/server/formats/price-import';
import {requireAiConsent} from '#/server/identity/ai-consent';
import {showError} from '#/ui/errors/show-error';
import {useBusy} from '#/ui/hooks/useBusy';
import {useWorkspaceActions, useWorkspaceDb} from '#/ui/workspace/context';
import {ImportWatch} from './import-watch';
import type {PriceFile} from './price-files';
import {readTemplates} from './price-files';
import type {ImportPlan, SourceNames} from './price-import';
import {holdsNothing, planImport, planRows} from './price-import';
import {afterFailure} from './reading/after-failure';
import {filePieces} from './reading/file-pieces';
import {PriceReading} from './reading/price-reading';
import {templateWarnings, unreadWarning} from './review-texts';
import {useOpenImport} from './useOpenImport';

/** How many pieces of the files have been read. */
export interface ReadingProgress {
  files: readonly PriceFile[];
  done: number;
  total: number;
}

/** The two ways to a plan: files from this phone, and a code for a computer. */
export function usePriceImport(pending: boolean, onRead: () => void) {
  const db = useWorkspaceDb();
  const screen = useWorkspaceActions();
  const [busy, run] = useBusy();
  const [session, setSession] = useState<(ImportSession & {expired?: true}) | null>(null);

  const reading = useRef<PriceReading<FileRef>>(undefined);
  const [progress, setProgress] = useState<ReadingProgress | null>(null);
  // Gives a plan only once progress has been reported and some price was found, so an unfinished
  // reading can be kept as well.
  const {opened, setOpened, keep} = useOpenImport(() => {
    const plan = progress && reading.current && planRead(db, reading.current, progress.files);
    return plan ? {plan, saved: []} : null;
  });

  // A late answer never takes the place of what the user is checking.
  const open = (plan: ImportPlan, pendingId?: number) =>
    setOpened(old => old ?? {plan, pendingId, saved: []});
  const sayEmpty = ({warnings}: PriceImportResult, advice: string) =>
    screen.appAlert('Расценок не нашлось', [...warnings, advice].join('\n'));

  const [watch] = useState(
    () =>
      new ImportWatch(fetchPendingImports, ({id, result}) => {
        // The session ends first, which stops the polling. A result with prices opens under its
        // id; an empty one has no review to follow, so it is marked consumed at once.
        setSession(null);
        if (!holdsNothing(result)) return open(planImport(db, result), id);
        sayEmpty(result, 'Проверьте файл и загрузите ещё раз.');
        markImportConsumed(id);
      }),
  );
  useEffect(() => {
    if (!pending) return;
    watch.checkPending(screen.isCurrent).catch((error: unknown) => {
      if (screen.isCurrent()) showError(error);
    });
  }, [pending, watch, screen]);
  useEffect(() => {
    // Polling runs only for a live session without an open review. An expired session stays in the
    // state with its mark, and this check then keeps it from being polled again.
    if (!session || session.expired || opened) return;
    return watch.poll(session.expires_at, () => setSession({...session, expired: true}));
  }, [session, opened, watch]);

  const parse = async (files: readonly PriceFile[]) => {
    // Own templates are tried before the network check, because they are planned on the phone and
    // need no server.
    const own = await planTemplates(db, files);
    if (own) return open(own);
    if (!(await isOnline())) {
      return screen.appAlert(
        'Нет сети',
        files.some(({isPage}) => isPage)
          ? 'Фото сохранены: разберите их здесь, когда появится связь. На главной напомню.'
          : 'Файлы разбираются на сервере. Свой Excel-шаблон («Скачать для правки») проверяется и без сети.',
      );
    }
    // A reading that stopped short is still in the ref and is handed to the new one; a whole one
    // was cleared in `openRead`.
    const pieces = new PriceReading(await filePieces(files, readBytes), reading.current);
    reading.current = pieces;
    const context = buildPriceImportContext(db);
    const onProgress = () => {
      // `pieces` changes in place, so a new object is needed for a render.
      setProgress({files, done: pieces.done, total: pieces.total});
      // The app may be stopped while out of sight, so each step made there is stored right away.
      if (!mayBeActive()) keep();
    };
    // Reports once before the first request, so the screen has the total from the start.
    onProgress();
    await pieces.read({
      ask: file => keloClient().priceImport([file], context),
      after: async (error, attempt) => afterFailure(error, attempt, await isOnline()),
      isWanted: screen.isCurrent,
      onProgress,
    });
    // If the user has left the screen meanwhile, no plan or alert comes up.
    if (screen.isCurrent()) openRead(files);
  };
  /** Shows what there is, also while some pieces are missing. */
  const openRead = (files: readonly PriceFile[]) => {
    // The local name still holds the pieces after the ref is cleared below, and the plan is made
    // from them.
    const pieces = reading.current;
    if (!pieces) return;
    if (isWhole(pieces)) {
      // Who asks for the same files once more wants another answer.
      reading.current = undefined;
      setProgress(null);
      onRead();
    }
    const plan = planRead(db, pieces, files);
    if (plan) open(plan);
    else sayEmpty(pieces.result(), 'Проверьте, что в файле есть названия работ и цены.');
  };
  const startComputer = async () => {
    // The context, and the files after it, go to the model.
    requireAiConsent(appDb);
    // The consent check stands first, so no session is requested if it throws.
    setSession(await keloClient().importSession(buildPriceImportContext(db)));
  };
  return {
    busy,
    opened,
    session,
    progress,
    parse: (files: readonly PriceFile[]) => run(() => parse(files)),
    openRead,
    startComputer: () => run(startComputer),
    dropSession: () => setSession(null),
    change: setOpened,
    close: () => setOpened(null),
    // Unlike `close`, also clears the progress. Otherwise `readSoFar` would offer the partly read
    // files again, and they would be stored as an open import.
    finish: () => {
      setOpened(null);
      setProgress(null);
    },
  };
}

/**
 * Also true for 0 of 0.
 */
const isWhole = ({done, total}: Pick<ReadingProgress, 'done' | 'total'>) => done === total;

/** Null when no price was found so far. */
function planRead(
  db: Database,
  pieces: PriceReading<FileRef>,
  files: readonly PriceFile[],
): ImportPlan | null {
  const result = pieces.result();
  // Without a price there is nothing to review, so the caller shows the warnings instead.
  if (holdsNothing(result)) return null;
  const plan = planImport(db, result, sourceNames(files));
  // With 3 of 5 pieces read, the warning about the unread ones comes before the plan's own.
  const warnings = [...(isWhole(pieces) ? [] : [unreadWarning(pieces)]), ...plan.warnings];
  return {...plan, warnings};
}

async function planTemplates(
  db: Database,
  files: readonly PriceFile[],
): Promise<ImportPlan | null> {
  const read = await readTemplates(files, readBytes);
  // Null sends `parse` on to the server reading.
  if (!read) return null;
  const rows = planRows(db, read, 'excel');
  const warnings = templateWarnings(rows);
  return {rows, materials: [], norms: [], warnings, files: sourceNames(files)};
}

function sourceNames(files: readonly PriceFile[]): SourceNames {
  // Numbers start at 1: for files A and B the result is {1: A, 2: B}.
  return Object.fromEntries(files.map(({name}, index) => [index + 1, name]));
}
