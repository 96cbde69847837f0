const POLYNOMIAL = 0xedb88320;

const BYTES = Int32Array.from({length: 256}, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? POLYNOMIAL ^ (value >>> 1) : value >>> 1;
  return value;
});

const twoBytesOn = (register: number) => {
  const next = BYTES[register & 0xff]! ^ (register >>> 8);
  return BYTES[next & 0xff]! ^ (next >>> 8);
};

// The phone's engine takes as long for four bytes at once as for one: photos pass three times as fast.
const UPPER_HALVES = Int32Array.from({length: 65_536}, (_, half) => twoBytesOn(half));
const LOWER_HALVES = UPPER_HALVES.map(twoBytesOn);

/** The checksum of ZIP; `previous` is that of the bytes before these. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  const {buffer, byteOffset, length} = bytes;
  const start = length < 4 ? length : -byteOffset & 3;
  const words =
    start === length ? [] : new Int32Array(buffer, byteOffset + start, (length - start) >>> 2);
  let register = ~previous;
  const takeBytes = (from: number, to: number) => {
    for (let i = from; i < to; i++) {
      register = BYTES[(register ^ bytes[i]!) & 0xff]! ^ (register >>> 8);
    }
  };
  takeBytes(0, start);
  for (let i = 0; i < words.length; i++) {
    register ^= words[i]!;
    register = LOWER_HALVES[register & 0xffff]! ^ UPPER_HALVES[register >>> 16]!;
  }
  takeBytes(start + 4 * words.length, length);
  return ~register >>> 0;
}
