/** The MIME type of a picture by its first bytes; what the sender calls it counts for nothing. */
export function pictureType(bytes: Uint8Array): string | null {
  const start = startOf(bytes);
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  if (start.startsWith('RIFF') && start.endsWith('WEBP')) return 'image/webp';
  return null;
}

/** Phones record MPEG-4; a browser that can't gives WebM or Ogg. */
export function clipFormat(bytes: Uint8Array): {type: string; ending: string} | null {
  const start = startOf(bytes);
  if (start.startsWith('ftyp', 4)) return {type: 'audio/mp4', ending: 'm4a'};
  if (start.startsWith('\x1aE\xdf\xa3')) return {type: 'audio/webm', ending: 'webm'};
  if (start.startsWith('OggS')) return {type: 'audio/ogg', ending: 'ogg'};
  return null;
}

export function isPdf(bytes: Uint8Array): boolean {
  return startOf(bytes).startsWith('%PDF-');
}

export function isArchive(bytes: Uint8Array): boolean {
  return startOf(bytes).startsWith('PK\x03\x04');
}

function startOf(bytes: Uint8Array): string {
  return String.fromCharCode(...bytes.subarray(0, 12));
}
