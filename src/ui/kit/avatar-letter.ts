export function letterOf(name: string): string {
  const [first = '·'] = name.trim();
  return first.toUpperCase();
}

/** Which of so many category colours a name keeps; spaces around it count. */
export function categoryOf(name: string, categories: number): number {
  let hash = 0;
  for (let i = 0; i < name.length; i++) hash = (Math.imul(hash, 31) + name.charCodeAt(i)) | 0;
  return Math.abs(hash) % categories;
}
