/*
 * Warns about files that the copy lacks, and renders nothing without a count.
 */
import {Muted} from '#/ui/kit/Text';

export function MissingFiles({count}: {count: string | null}) {
  if (!count) return null;
  return (
    <Muted>{`В копии не хватает файлов: ${count}. Они не поместились, или их нет и на телефоне.`}</Muted>
  );
}
