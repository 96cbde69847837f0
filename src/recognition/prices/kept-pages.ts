import {z} from 'zod';
import type {Database} from '#/db/database';
import type {ServiceDeps} from '#/db/deps';
import {getJsonSetting, setIfChanged} from '#/db/settings';
import {fileExists} from '#/platform/kept-files';
import type {PriceFile} from './price-files';
import {pageFiles} from './price-files';

const SETTING = 'price_pages';

const PagesSchema = z.array(z.object({uri: z.string(), type: z.string()}));

/** Photographed for a price list that isn't read yet: without a network they wait here. */
export function keptPages(db: Database): PriceFile[] {
  const {data: pages = []} = PagesSchema.safeParse(getJsonSetting(db, SETTING));
  return pageFiles(
    pages.filter(({uri}) => fileExists(uri)),
    0,
  );
}

/** Of these files the photographed ones; the others stay where the user has them. */
export function keepPages(db: Database, files: readonly PriceFile[], deps: ServiceDeps): void {
  const pages = files.flatMap(({uri, type, isPage}) => (isPage ? {uri, type} : []));
  const value = pages.length > 0 ? JSON.stringify(pages) : '';
  setIfChanged(db, SETTING, value, deps);
}
