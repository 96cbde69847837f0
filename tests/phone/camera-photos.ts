import {jest} from '@jest/globals';
import {File, Paths} from 'expo-file-system';

/** What stands in for a JPEG: its size in pixels, padded to the bytes it would take. */
export interface Photo {
  width: number;
  height: number;
  /** Bytes for a pixel: walls take few, gravel takes many. */
  detail: number;
}

export function writePhoto(file: File, photo: Photo): string {
  const bytes = new Uint8Array(Math.round(photo.width * photo.height * photo.detail)).fill(32);
  bytes.set(new TextEncoder().encode(JSON.stringify(photo)));
  file.parentDirectory.create({intermediates: true, idempotent: true});
  file.write(bytes);
  return file.uri;
}

export function photoOf(bytes: Uint8Array): Photo {
  return JSON.parse(new TextDecoder().decode(bytes)) as Photo;
}

let files = 0;

class Bitmap {
  static unpacked = 0;
  static mostUnpacked = 0;

  constructor(readonly photo: Photo) {
    Bitmap.mostUnpacked = Math.max(Bitmap.mostUnpacked, (Bitmap.unpacked += this.pixels));
  }

  get width() {
    return this.photo.width;
  }

  get height() {
    return this.photo.height;
  }

  private get pixels() {
    return this.width * this.height;
  }

  saveAsync({compress = 1}) {
    const file = new File(Paths.cache, 'ImageManipulator', `${++files}.jpg`);
    const detail = Math.min(this.photo.detail, compress * 0.7);
    return Promise.resolve({uri: writePhoto(file, {...this.photo, detail})});
  }

  release() {
    Bitmap.unpacked -= this.pixels;
  }
}

/** As Android's does, it keeps the proportions and unpacks the whole picture first. */
export const imageManipulator = {
  SaveFormat: {JPEG: 'jpeg'},
  ImageManipulator: {
    manipulate(source: string | Bitmap) {
      let size: {width?: number; height?: number} = {};
      const work = {
        resize(wanted: typeof size) {
          size = wanted;
          return work;
        },
        async renderAsync() {
          const photo =
            source instanceof Bitmap ? source.photo : photoOf(await new File(source).bytes());
          const {width, height} = photo;
          const scale = size.width ? size.width / width : size.height ? size.height / height : 1;
          return new Bitmap({
            ...photo,
            width: Math.trunc(width * scale),
            height: Math.trunc(height * scale),
          });
        },
        release: jest.fn(),
      };
      return work;
    },
  },
  /** In pixels, at one time. */
  mostUnpacked: () => Bitmap.mostUnpacked,
};
