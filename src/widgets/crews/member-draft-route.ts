import type {TeamObjectId} from '#/ledger/crews/object-key';

type Entered = {
  /** The draft to edit. */
  id?: string;
  /** Taken on the screen that leads there. */
  photos?: readonly string[];
};

/** The form in which a crew member enters a record that goes to the owner and not into his books. */
export function memberDraftRoute(
  {space, objectId}: TeamObjectId,
  kind: string,
  {id, photos = []}: Entered = {},
) {
  const carried = photos.length > 0 && {photos: JSON.stringify(photos)};
  return {
    pathname: '/team/draft' as const,
    params: {space, object: objectId, kind, ...(id && {id}), ...carried},
  };
}
