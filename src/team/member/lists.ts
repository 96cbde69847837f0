import {sentLength} from '#/server/formats/team/rows';

const PAGE = 100;
const MOST_READ = 1000;

/** A member's requests or reports, the last changed first. */
type List<Row> = (paging: {limit: number; offset: number}) => Promise<Row[]>;

/** Hands over page after page until `take` says that it has enough. */
export async function readLatest<Row>(
  list: List<Row>,
  take: (page: Row[]) => 'enough' | 'more',
): Promise<void> {
  for (let offset = 0; offset < MOST_READ; offset += PAGE) {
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
