import {documents} from './files';
import {currentAddress} from './moved-documents';

/** The address under which an image can be drawn: on the phone the file's own. */
export function useDisplayUri(uri: string): string | undefined {
  return currentAddress(uri, documents);
}
