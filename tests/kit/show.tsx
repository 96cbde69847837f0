import type {ComponentProps} from 'react';
import {createRoot} from 'react-dom/client';
import {loadFonts} from '#/platform/fonts';
import {KitPage} from './KitPage';

/** Lays a page of the kit over the app, which never has one itself. */
export async function showKit(props: ComponentProps<typeof KitPage>): Promise<void> {
  await loadFonts();
  const layer = document.createElement('div');
  layer.style.cssText = 'position: fixed; inset: 0; display: flex; flex-direction: column';
  document.body.replaceChildren(layer);
  createRoot(layer).render(<KitPage {...props} />);
}
