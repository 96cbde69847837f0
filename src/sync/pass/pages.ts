const PAGE = 500;
const MOST_READ = 5000;

/** Reads a list that comes last changed first. `take` fetches a page and gives its length. */
export async function readPages(
  take: (paging: {limit: number; offset: number}) => Promise<number>,
): Promise<void> {
  for (let offset = 0; offset < MOST_READ; offset += PAGE) {
    if ((await take({limit: PAGE, offset})) < PAGE) return;
  }
}
