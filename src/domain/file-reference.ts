/** In place of an address: the file lies on the server under the id that follows, and not here yet. */
export const FILE_REFERENCE = 'razu-file:';

export const isStillComing = (uri: string) => uri.startsWith(FILE_REFERENCE);
