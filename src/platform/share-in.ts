import {clearSharedPayloads, getResolvedSharedPayloadsAsync, getSharedPayloads} from 'expo-sharing';
import {messageOf, uuidv7} from '#/domain';
import {onForeground} from './app-state';
import {cache, copyFile, fileIn} from './files';
import {randomBytes} from './random';

export interface IncomingFile {
  uri: string;
  name: string | null;
  /** MIME type. */
  type: string | null;
  /** Bytes. */
  size: number | null;
}

export interface IncomingShare {
  /** Copies in the app's cache; none when a text or a link was shared. */
  files: IncomingFile[];
  /** The MIME type of what was shared. */
  type: string | null;
}

export interface ShareListener {
  onShare: (share: IncomingShare) => void;
  onError: (message: string) => void;
}

/** Tells of what other apps share into this one: now, and whenever the app comes to the foreground. */
export function watchShares({onShare, onError}: ShareListener): () => void {
  let taking = false;
  const take = async () => {
    if (taking) return;
    taking = true;
    try {
      const share = await takeShare();
      if (share) onShare(share);
    } catch (error) {
      onError(messageOf(error));
    } finally {
      taking = false;
    }
  };
  void take();
  return onForeground(() => void take());
}

async function takeShare(): Promise<IncomingShare | null> {
  const payloads = waitingPayloads();
  const [first] = payloads;
  if (!first) return null;
  try {
    const hasFiles = payloads.some(({value}) => /^(content|file):/.test(value));
    // Asked about a link, the system would follow it over the network.
    const shared = hasFiles ? await getResolvedSharedPayloadsAsync() : [];
    const files = shared
      .filter(({contentUri}) => contentUri?.startsWith('file:'))
      .map(async ({contentUri, originalName, contentMimeType, contentSize}) => ({
        uri: await ownCopy(contentUri!, originalName ?? ''),
        name: originalName,
        type: contentMimeType,
        size: contentSize,
      }));
    return {files: await Promise.all(files), type: first.mimeType ?? null};
  } finally {
    // Deletes the system's copies too.
    clearSharedPayloads();
  }
}

function waitingPayloads() {
  try {
    return getSharedPayloads();
  } catch (error) {
    // An app built without the system's share extension.
    console.warn('shared files', error);
    return [];
  }
}

async function ownCopy(uri: string, name: string): Promise<string> {
  const [extension = ''] = /\.[a-z0-9]{1,8}$/i.exec(name) ?? [];
  const copy = fileIn(cache, 'shared', uuidv7(randomBytes) + extension);
  await copyFile(uri.replace(/^file:\/(?!\/)/, 'file:///'), copy);
  return copy;
}
