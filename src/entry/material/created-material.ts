import {createdRecord} from '#/entry/record/created-record';

export const {remember: rememberCreatedMaterial, take: takeCreatedMaterial} = createdRecord();

/** Into the line that asked for it, else into the first that has none yet. */
export function intoLine<Line extends {key: number; material_id: string | null}>(
  lines: readonly Line[],
  material_id: string,
  asking: number | null,
  withNewLine: (lines: readonly Line[]) => readonly Line[],
): Line[] {
  const isAsking = ({key}: Line) => key === asking;
  const isFree = (line: Line) => !line.material_id;
  const all = lines.some(line => isAsking(line) || isFree(line)) ? lines : withNewLine(lines);
  const taking = all.find(isAsking) ?? all.find(isFree);
  return all.map(line => (line === taking ? {...line, material_id} : line));
}
