import type {UnzipFileInfo} from 'fflate';
import {unzipSync} from 'fflate';
import type {TemplateRow} from '#/domain';
import {readTemplate, readXlsxCells} from '#/domain';

/** A small file can hold a workbook that fills the memory. */
const MAX_UNPACKED_BYTES = 60_000_000;

/** The app's own price list, edited in a spreadsheet program; null for any other file. */
export function readPriceTemplate(file: Uint8Array): TemplateRow[] | null {
  const isArchive = file[0] === 0x50 && file[1] === 0x4b;
  if (!isArchive) return null;
  try {
    return readTemplate(readXlsxCells(unzipSync(file, {filter: textsWithinLimit()})));
  } catch {
    return null;
  }
}

/** Asked about each entry before it is unpacked; no entry gets more room than it declares. */
function textsWithinLimit(): (entry: UnzipFileInfo) => boolean {
  let total = 0;
  return ({name, originalSize}) => {
    const isWanted = /^xl\/.*\.(xml|rels)$/.test(name);
    if (isWanted) total += originalSize;
    if (total > MAX_UNPACKED_BYTES) throw new RangeError('The workbook is too large');
    return isWanted;
  };
}
