/** Id, creation and change time of a row that a migration makes. */
export const NEW_ROW = `lower(hex(randomblob(16))),
  strftime('%Y-%m-%dT%H:%M:%fZ', 'now'),
  strftime('%Y-%m-%dT%H:%M:%fZ', 'now')`;
