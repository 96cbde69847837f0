/** No browser ends the page behind its file dialog. */
export function pickerMark(): number {
  return 0;
}

export function photosOfEndedApp(): Promise<[]> {
  return Promise.resolve([]);
}
