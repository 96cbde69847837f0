/** As much of a picture as the server looks at. */
export const JPEG = Uint8Array.of(0xff, 0xd8, 0xff, 0xe0);
export const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
export const WEBP = new TextEncoder().encode('RIFF0000WEBP');

/** And of a voice clip and a document. */
export const CLIP = new TextEncoder().encode('0000ftypM4A ');
export const PDF = new TextEncoder().encode('%PDF-1.7');
