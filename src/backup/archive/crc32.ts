const POLYNOMIAL = 0xedb88320;

const TABLE = Int32Array.from({length: 256}, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? POLYNOMIAL ^ (value >>> 1) : value >>> 1;
  return value;
});

/** The checksum of ZIP; `previous` is that of the bytes before these. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  let register = ~previous;
  for (let i = 0; i < bytes.length; i++) {
    register = TABLE[(register ^ bytes[i]!) & 0xff]! ^ (register >>> 8);
  }
  return ~register >>> 0;
}
