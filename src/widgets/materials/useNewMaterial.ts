import {useMemo, useRef} from 'react';
import {createdRecord} from '#/widgets/forms/created-record';
import type {MissingName} from './ItemPicker';

const {remember, useNew} = createdRecord<number | null>('/material/new');
export const rememberCreatedMaterial = remember;

/** The ways to a new material from a form; `onMade` hears which line has asked for it, if one has. */
export function useNewMaterial(onMade: (id: string, line: number | null) => void) {
  const ask = useNew(onMade);
  const searched = useRef('');
  return useMemo(() => {
    const onSearch = (name: string) => {
      searched.current = name;
    };
    return {
      /** For the button beside the lines. */
      make: () => ask(null, searched.current),
      missingOn: (line: number | null): MissingName => ({
        verb: 'Завести',
        onPress: name => ask(line, name),
        onSearch,
      }),
    };
  }, [ask]);
}

export type NewMaterial = ReturnType<typeof useNewMaterial>;
