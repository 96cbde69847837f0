import {getDocumentAsync} from 'expo-document-picker';

/** A document in a temporary place: copy it to keep it. */
export interface PickedDocument {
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
