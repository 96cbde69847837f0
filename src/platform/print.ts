import {printToFileAsync} from 'expo-print';
import {cache, fileIn, moveFile} from './files';
import {shareFile} from './share';

/** Lengths in points. */
interface PrintedSheet {
  width: number;
  height: number;
  /** As in the style of the page, which iOS doesn't look at for them. */
  margins: {top: number; right: number; bottom: number; left: number};
}

interface PrintedFile {
  /** Without its ending. The receiver sees it. */
  name: string;
  /** The title of the sheet with the apps to choose from. */
  title: string;
  sheet: PrintedSheet;
}

/** Makes a PDF of the HTML page and hands it over; resolves once the sheet of apps has closed. */
export async function printAndShare(
  html: string,
  {name, title, sheet}: PrintedFile,
): Promise<void> {
  // The phone's large letters are for its screen.
  const printed = await printToFileAsync({html, ...sheet, textZoom: 100});
  const file = fileIn(cache, `${name}.pdf`);
  await moveFile(printed.uri, file);
  await shareFile(file, {type: 'application/pdf', uti: 'com.adobe.pdf', title});
}
