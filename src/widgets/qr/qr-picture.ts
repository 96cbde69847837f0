import qrcode from 'qrcode-generator';

const SMALLEST_THAT_FITS = 0;

/** The white border that readers need, in modules. */
const QUIET_ZONE = 4;

/** Row by row; true is a dark module. */
export function qrMatrix(text: string): boolean[][] {
  const code = qrcode(SMALLEST_THAT_FITS, 'M');
  // The library takes one byte of each character.
  code.addData(String.fromCharCode(...new TextEncoder().encode(text)), 'Byte');
  code.make();
  const places = Array.from({length: code.getModuleCount()}, (_, place) => place);
  return places.map(row => places.map(column => code.isDark(row, column)));
}

/** All dark modules as one path, and the side of the picture in modules. */
export function qrPath(text: string): {d: string; size: number} {
  const matrix = qrMatrix(text);
  const squares = matrix.flatMap((modules, row) =>
    modules.map((isDark, column) =>
      isDark ? `M${column + QUIET_ZONE} ${row + QUIET_ZONE}h1v1h-1z` : '',
    ),
  );
  return {d: squares.join(''), size: matrix.length + 2 * QUIET_ZONE};
}
