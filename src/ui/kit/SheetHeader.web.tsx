/** In a browser a sheet is a page, whose own header has the title and the way back. */
export function SheetHeader(_props: {title: string}) {
  return null;
}
