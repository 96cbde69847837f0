/** The frame of the last page stays until the next one: some browsers close their dialog with it. */
let clearAway = () => {};

/**
 * A browser makes no file by itself: its print dialog offers to save one and proposes the title of
 * the tab as its name. Nobody tells whether the user did; a browser without a dialog doesn't even
 * tell that printing has ended.
 */
export async function printAndShare(html: string, {name}: {name: string}): Promise<void> {
  clearAway();
  const frame = await loadedFrame(html);
  const title = document.title;
  const restoreTitle = () => {
    if (document.title === name) document.title = title;
  };
  clearAway = () => {
    restoreTitle();
    frame.remove();
  };
  const page = frame.contentWindow!;
  page.document.title = name;
  document.title = name;
  page.addEventListener('afterprint', restoreTitle);
  page.print();
}

/** Out of sight; no script of the page runs in it. */
async function loadedFrame(html: string): Promise<HTMLIFrameElement> {
  const frame = document.createElement('iframe');
  // Without modals, print() silently does nothing.
  frame.sandbox.add('allow-same-origin', 'allow-modals');
  frame.srcdoc = html;
  frame.tabIndex = -1;
  frame.ariaHidden = 'true';
  frame.style.cssText = 'position: fixed; width: 0; height: 0; border: 0; visibility: hidden';
  await new Promise(resolve => {
    frame.onload = resolve;
    document.body.append(frame);
  });
  return frame;
}
