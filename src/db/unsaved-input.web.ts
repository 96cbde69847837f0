/** A page is closed by the user alone, who is asked before. */
export function readUnsavedInput(): string {
  return '';
}

export function storeUnsavedInput(_text: string): void {}
