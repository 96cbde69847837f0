import {sentLength} from '#/server/formats/team/rows';

const PAGE = 100;
const MOST_READ = 1000;

/** A member's requests or reports, the last changed first. */
type List<Row> = (paging: {limit: number; offset: number}) => Promise<Row[]>;

/** Hands over page after page until `take` says that it has enough. */
export async function readLatest<Row>(
  list: List<Row>,
  take: (page: Row[]) => 'enough' | 'more',
  mostRead = MOST_READ,
): Promise<void> {
  for (let offset = 0; offset < mostRead; offset += PAGE) {
    const page = await list({limit: PAGE, offset});
    if (take(page) === 'enough' || sentLength(page) < PAGE) return;
  }
}

export async function allLatest<Row>(list: List<Row>): Promise<Row[]> {
  const rows: Row[] = [];
  await readLatest(list, page => {
    rows.push(...page);
    return 'more';
  });
  return rows;
}

/** Also what changes meanwhile: it comes to the front, from behind the page that is read next. */
export async function wholeList<Row extends {id: string}>(list: List<Row>): Promise<Row[]> {
  const rows = new Map<string, Row>();
  function hasNews(page: readonly Row[]): boolean {
    const known = rows.size;
    for (const row of page) rows.set(row.id, row);
    return rows.size > known;
  }
  await readLatest(list, page => (hasNews(page), 'more'), Infinity);
  for (let isWhole = rows.size < PAGE; !isWhole;) {
    isWhole = true;
    await readLatest(
      list,
      page => {
        if (!hasNews(page)) return 'enough';
        isWhole = false;
        return 'more';
      },
      Infinity,
    );
  }
  return [...rows.values()];
}
