import {getDocumentAsync} from 'expo-document-picker';
import {cache, copyFile, fileIn} from './files';

/** A document in a temporary place: copy it to keep it. */
interface PickedDocument {
  uri: string;
  name: string;
  /** Bytes; 0 when the phone does not tell. */
  size: number;
  type: string;
}

/** The documents of these MIME types that the user picked; none when the user thought better of it. */
export async function pickDocuments(
  types: readonly string[],
  {several = false} = {},
): Promise<PickedDocument[]> {
  const {assets} = await getDocumentAsync({
    type: [...types],
    multiple: several,
    copyToCacheDirectory: true,
    base64: false,
  });
  return (assets ?? []).map(({uri, name, size, mimeType}) => ({
    uri,
    name,
    size: size ?? 0,
    type: mimeType || 'application/octet-stream',
  }));
}

/**
 * The address of one document of any size, which the caller deletes. Android copies documents on the
 * thread that draws: a large one would freeze the app until the system ends it.
 */
export async function pickLargeDocument(types: readonly string[]): Promise<string | null> {
  const {assets} = await getDocumentAsync({
    type: [...types],
    copyToCacheDirectory: false,
    base64: false,
  });
  const uri = assets?.[0]?.uri ?? null;
  if (!uri?.startsWith('content:')) return uri;
  const own = fileIn(cache, 'picked.zip');
  await copyFile(uri, own);
  return own;
}
