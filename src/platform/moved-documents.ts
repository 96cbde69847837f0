const CONTAINER = /\/Containers\/Data\/Application\/[^/]+\/Documents\/(.+)$/;

/** An iPhone gives the app a new folder with each update; records still name the old one. */
export function currentAddress(uri: string, documents: string): string {
  if (uri.startsWith(documents)) return uri;
  const kept = CONTAINER.exec(uri)?.[1];
  return kept === undefined ? uri : `${documents.replace(/\/$/, '')}/${kept}`;
}
