import {ImageManipulator, SaveFormat} from 'expo-image-manipulator';
import {SerialChain} from '#/domain/waiting/serial-chain';
import {documents} from './files';
import {currentAddress} from './moved-documents';

export interface PhotoCompression {
  /** JPEG quality, 0 to 1. */
  quality: number;
  /** In pixels; a smaller photo keeps its size. */
  longSide?: number;
}

/** Unpacked, a photo takes 50 MB and more: several at once would have the phone end the app. */
const turns = new SerialChain();

/** A temporary JPEG of the photo, upright, for the caller to delete. */
export function compressPhoto(
  uri: string,
  {quality, longSide = Infinity}: PhotoCompression,
): Promise<string> {
  return turns.run(async () => {
    const whole = await rendered(ImageManipulator.manipulate(currentAddress(uri, documents)));
    const {width, height} = whole;
    let fitting = whole;
    try {
      if (Math.max(width, height) > longSide) {
        const size = width > height ? {width: longSide} : {height: longSide};
        fitting = await rendered(ImageManipulator.manipulate(whole).resize(size));
      }
      const saved = await fitting.saveAsync({format: SaveFormat.JPEG, compress: quality});
      return saved.uri;
    } finally {
      whole.release();
      if (fitting !== whole) fitting.release();
    }
  });
}

async function rendered(work: ReturnType<typeof ImageManipulator.manipulate>) {
  try {
    return await work.renderAsync();
  } finally {
    work.release();
  }
}
