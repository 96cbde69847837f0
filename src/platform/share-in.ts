import {clearSharedPayloads, getResolvedSharedPayloadsAsync, getSharedPayloads} from 'expo-sharing';
import {Linking} from 'react-native';
import {messageOf, uuidv7} from '#/domain';
import {onForeground} from './app-state';
import {cache, copyFile, fileIn} from './files';
import {randomBytes} from './random';
import {shareId} from './share-id';

export interface IncomingFile {
  uri: string;
  name: string | null;
  /** MIME type. */
  type: string | null;
  /** Bytes. */
  size: number | null;
}

export interface IncomingShare {
  /** Given where the system may hand the same share over once more. */
  id?: string;
  /** Copies in the app's cache; none when a text or a link was shared. */
  files: IncomingFile[];
  /** The MIME type of what was shared. */
  type: string | null;
}

export interface ShareListener {
  wasTaken: (id: string) => boolean;
  onShare: (share: IncomingShare) => void;
  onError: (message: string) => void;
}

/** Tells of what other apps share into this one: now, and whenever the app comes to the foreground. */
export function watchShares({wasTaken, onShare, onError}: ShareListener): () => void {
  let taking = false;
  const take = async (isOld: (id: string) => boolean) => {
    if (taking) return;
    taking = true;
    try {
      const share = await takeShare(isOld);
      if (share) onShare(share);
    } catch (error) {
      onError(messageOf(error));
    } finally {
      taking = false;
    }
  };
  void take(wasTaken);
  // The system announces what is shared into a running app: that is new, even if it is the same file.
  const announced = Linking.addEventListener('url', () => void take(() => false));
  const stopWatching = onForeground(() => void take(wasTaken));
  return () => {
    announced.remove();
    stopWatching();
  };
}

async function takeShare(isOld: (id: string) => boolean): Promise<IncomingShare | null> {
  const payloads = waitingPayloads();
  const [first] = payloads;
  if (!first) return null;
  const id = shareId(payloads.map(({value}) => value));
  try {
    if (id && isOld(id)) return null;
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
    return {id, files: await Promise.all(files), type: first.mimeType ?? null};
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
