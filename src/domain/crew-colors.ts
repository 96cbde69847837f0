/** The server stores a crew's colour as its place in this list: the order is fixed. */
export const BRIGADE_COLORS = [
  {hex: '#5B7DB1', name: 'Синий'},
  {hex: '#3F8F86', name: 'Бирюзовый'},
  {hex: '#7A8A3A', name: 'Оливковый'},
  {hex: '#B0603D', name: 'Терракотовый'},
  {hex: '#8B5E8E', name: 'Сливовый'},
  {hex: '#4E8560', name: 'Зелёный'},
  {hex: '#6F7D8C', name: 'Графитовый'},
  {hex: '#A3774B', name: 'Охра'},
  {hex: '#A35D6E', name: 'Пыльная роза'},
  {hex: '#B89442', name: 'Горчичный'},
] as const;

export function isColorIndex(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) in BRIGADE_COLORS;
}

/** A crew without a stored colour keeps the one its seed (name or id) leads to. */
export function brigadeColor(index: number | null | undefined, seed: string): string {
  if (isColorIndex(index)) return BRIGADE_COLORS[index]!.hex;
  let hash = 0;
  for (let i = 0; i < seed.length; i++) {
    hash = (Math.imul(hash, 31) + seed.charCodeAt(i)) >>> 0;
  }
  return BRIGADE_COLORS[hash % BRIGADE_COLORS.length]!.hex;
}

/** The colour of a letter that stays readable on the given fill. */
export function letterOn(hex: string): string {
  const channel = (from: number) => {
    const share = parseInt(hex.slice(from, from + 2), 16) / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  const luminance = 0.2126 * channel(1) + 0.7152 * channel(3) + 0.0722 * channel(5);
  return luminance > 0.4 ? '#1F1F1F' : '#FFFFFF';
}

export function brigadeLetter(name: string): string {
  return name.trim().charAt(0).toUpperCase() || 'Б';
}

/** The colour for a new crew. */
export function nextFreeColor(taken: readonly number[]): number {
  const free = BRIGADE_COLORS.findIndex((_, index) => !taken.includes(index));
  return Math.max(free, 0);
}
