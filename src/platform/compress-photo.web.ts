/*
 * Makes a JPEG of a photo in the browser, one photo at a time. The caller gets an object URL,
 * which holds its memory until it is revoked.
 */
import {SerialChain} from '#/domain/waiting/serial-chain';
import type {PhotoCompression} from './compress-photo';
import {contentOf} from './files.web';

const turns = new SerialChain();

export function compressPhoto(
  uri: string,
  {quality, longSide = Infinity}: PhotoCompression,
): Promise<string> {
  return turns.run(async () => {
    const whole = await createImageBitmap(await contentOf(uri));
    // With a longSide of 1600, a photo of 4000 by 3000 gets 0.4 and becomes 1600 by 1200; a
    // smaller one stays at 1.
    const scale = Math.min(1, longSide / Math.max(whole.width, whole.height));
    const canvas = new OffscreenCanvas(
      Math.round(whole.width * scale),
      Math.round(whole.height * scale),
    );
    const drawing = canvas.getContext('2d')!;
    drawing.imageSmoothingQuality = 'high';
    drawing.drawImage(whole, 0, 0, canvas.width, canvas.height);
    whole.close();
    return URL.createObjectURL(await canvas.convertToBlob({type: 'image/jpeg', quality}));
  });
}
