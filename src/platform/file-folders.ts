/** Under the documents: all files that rows name lie in these, and a backup carries no others. */
export const FILE_FOLDERS: readonly string[] = [
  'voice',
  'photos',
  'receipts',
  'templates',
  'team/requests',
];
