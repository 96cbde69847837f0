import {useLocalSearchParams} from 'expo-router';
import {MoveScreen} from '#/entry/move/MoveScreen';
import type {MoveParams} from '#/entry/move/open-move';

export default function NewMoveRoute() {
  const params = useLocalSearchParams<Partial<Record<keyof MoveParams, string>>>();
  // A form belongs to the record it was opened for.
  return <MoveScreen key={JSON.stringify(params)} {...params} />;
}
