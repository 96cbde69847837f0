/** Dresses what the browser draws itself: scroll bars, menus, and the page behind the app. */
export function themeWindow(mode: 'system' | 'light' | 'dark', background: string): void {
  const {style} = document.documentElement;
  style.colorScheme = mode === 'system' ? 'light dark' : mode;
  style.backgroundColor = background;
}
