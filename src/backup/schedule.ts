import {abandonUpload, cloudEnabled, runCloudBackup} from '#/backup/cloud/cloud-backup';
import {runAutoBackup} from '#/backup/folder/auto-backup';
import {onForeground} from '#/platform/app-state';
import {onBooksReplaced} from './replacement';

/** Whoever opens the app came to do something: that goes first. */
const WAIT_MS = 5000;

function warn(error: unknown): void {
  console.warn('backup', error);
}

let isToCome = true;

/** Whether the app was just opened, and the copy on the server is still to be made. */
export const isCopyToCome = (): boolean => isToCome && cloudEnabled();

async function makeDueCopies(): Promise<void> {
  await runAutoBackup().catch(warn);
  await runCloudBackup().catch(warn);
  isToCome = false;
}

/** Makes the copies that are due, shortly after the start and after each return to the app. */
export function startBackups(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () => {
    isToCome = true;
    clearTimeout(timer);
    timer = setTimeout(() => void makeDueCopies(), WAIT_MS);
  };
  wait();
  const stops = [
    onForeground(wait),
    // What was on its way when the user started over may be the last copy of his books.
    onBooksReplaced(how => how !== 'start over' && abandonUpload()),
    () => clearTimeout(timer),
  ];
  return () => stops.forEach(stop => stop());
}
