import {allInKopecks} from '#/content/answer-formats';
import {groupBy} from '#/domain/group-by';
import {namesakeKey} from '#/domain/namesake-key';
import type {PriceImportResult} from '#/server/formats/price-import';
import {PRICE_MONEY} from '#/server/formats/price-import';

/** What one request carries: a file, or a part of a long one. */
export interface PricePiece<Content> {
  /** The number of the file among those read together, from 1. */
  source: number;
  content: Content;
}

interface Reader<Content> {
  ask: (content: Content) => Promise<PriceImportResult>;
  /** Whether a piece that failed is worth another try, and the others that wait a first one. */
  after: (error: unknown, attempt: Attempt) => AfterFailure | Promise<AfterFailure>;
  isWanted?: () => boolean;
  onProgress?: () => void;
}

export type AfterFailure = 'again' | 'leave' | 'stop';

export interface Attempt {
  /** This one counted. */
  tries: number;
  tookMs: number;
}

/** The phone has other requests to send as well. */
const SIDE_BY_SIDE = 4;

/** Reads price lists piece by piece: whatever was read stays while the rest is tried again. */
export class PriceReading<Content> {
  private readonly results: Map<Content, PriceImportResult>;

  /** What an earlier reading has of the same files is taken over. */
  constructor(
    private readonly pieces: readonly PricePiece<Content>[],
    earlier?: PriceReading<Content>,
  ) {
    this.results = new Map(earlier?.results);
  }

  get done(): number {
    return this.pieces.filter(({content}) => this.results.has(content)).length;
  }

  get total(): number {
    return this.pieces.length;
  }

  /** Asks for all that is missing, and raises the first failure that was left in the end. */
  async read({ask, after, isWanted = () => true, onProgress}: Reader<Content>): Promise<void> {
    const waiting = this.pieces
      .map(({content}) => content)
      .filter(content => !this.results.has(content));
    const failures = new Map<Content, {error: unknown; tries: number}>();
    const readOne = async (piece: Content) => {
      const begun = Date.now();
      try {
        this.results.set(piece, await ask(piece));
        failures.delete(piece);
        onProgress?.();
      } catch (error) {
        const tries = (failures.get(piece)?.tries ?? 0) + 1;
        failures.set(piece, {error, tries});
        const next = await after(error, {tries, tookMs: Date.now() - begun});
        // Behind the others: what was in its way may have passed by then.
        if (next === 'again') waiting.push(piece);
        if (next === 'stop') waiting.length = 0;
      }
    };
    const readOn = async () => {
      for (let next = waiting.shift(); next && isWanted(); next = waiting.shift()) {
        await readOne(next);
      }
    };
    await Promise.all(Array.from({length: SIDE_BY_SIDE}, readOn));
    for (const {error} of failures.values()) throw error;
  }

  /** All that was read so far, as one answer in the order of the files. */
  result(): PriceImportResult {
    const answers = this.pieces.flatMap(({source, content}) => {
      const result = this.results.get(content);
      return result ? [fromSource(result, source)] : [];
    });
    const read = allInKopecks(PRICE_MONEY, answers);
    return {
      works: read.flatMap(({works}) => works),
      materials: named(read.flatMap(({materials}) => materials)),
      norms: read.flatMap(({norms}) => norms),
      warnings: [...new Set(read.flatMap(({warnings}) => warnings))],
    };
  }
}

/** A material is listed wherever a work needs it, and not each time with its card. */
function named(materials: PriceImportResult['materials']): PriceImportResult['materials'] {
  const written = groupBy(materials, namesakeKey);
  return [...written.values()].map(
    same => same.find(({material_match}) => material_match !== null) ?? same[0],
  );
}

/** Each piece travels alone, so its answer calls every file the first. */
function fromSource({works, ...rest}: PriceImportResult, source: number): PriceImportResult {
  const src = [source];
  return {
    ...rest,
    works: works.map(({variants, ...work}) => ({
      ...work,
      src,
      ...(variants && {variants: variants.map(variant => ({...variant, src}))}),
    })),
  };
}
