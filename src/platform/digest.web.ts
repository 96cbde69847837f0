/**
 * Hashes the bytes by the browser's own code, off the script.
 */
export function sha256Digest(bytes: Uint8Array): Promise<ArrayBuffer> {
  return crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>);
}
