import {writeFileSync} from 'node:fs';
import {test} from '@playwright/test';

/** On the disk: the bytes of a large one would take many seconds through the browser's protocol. */
export function fileOf(name: string, content: string | Uint8Array): string {
  const file = test.info().outputPath(name);
  writeFileSync(file, content);
  return file;
}
