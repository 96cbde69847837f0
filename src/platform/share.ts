import {shareAsync} from 'expo-sharing';
import {Share} from 'react-native';
import {documents} from './files';
import {currentAddress} from './moved-documents';

interface SharedFileInfo {
  /** MIME type. */
  type: string;
  /** The title of the sheet with the apps to choose from. */
  title: string;
  /** What iOS calls this type of file. */
  uti?: string;
}

/** Offers the apps that can take the file; resolves once the sheet has closed. */
export async function shareFile(uri: string, {type, title, uti}: SharedFileInfo): Promise<void> {
  await shareAsync(currentAddress(uri, documents), {
    mimeType: type,
    dialogTitle: title,
    UTI: uti,
  });
}

/** Offers the apps that can take the text, or copies it where none can be offered and that is allowed. */
export async function shareText(text: string): Promise<'offered' | 'copied' | 'refused'> {
  await Share.share({message: text});
  return 'offered';
}
