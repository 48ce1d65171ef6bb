/*
 * Builds a modal `<dialog>` for each call and gives the native version's answer: the pressed
 * button's key, or null when dismissed. Buttons only note their key and close the dialog; the
 * promise is settled in one place, the close handler.
 */
import type { AlertButton } from './alert';

export type { AlertButton } from './alert';

const FONT = "16px/1.5 system-ui, 'Noto Sans CJK SC', sans-serif";
const COLORS = { default: '#058047', cancel: '#40536a', destructive: '#d42c20' };

function element<K extends keyof HTMLElementTagNameMap>(tag: K, text: string, style: string): HTMLElementTagNameMap[K] {
  const made = document.createElement(tag);
  made.textContent = text;
  made.style.cssText = style;
  return made;
}

/**
 * Numbers the dialogs so that the ids used by the aria attributes stay unique when two are open at
 * once.
 */
let shown = 0;

/** A dialog of the page itself: the framework's own alert does nothing in a browser. */
export function showAlert(title: string, message: string, buttons: readonly AlertButton[]): Promise<string | null> {
  const name = `alert-${++shown}`;
  const dialog = element('dialog', '', `font:${FONT};color:#0c2036;width:min(320px,calc(100vw - 48px));padding:24px;`);
  dialog.style.cssText += 'box-sizing:border-box;border:0;border-radius:16px;box-shadow:0 12px 40px #0004;';
  dialog.setAttribute('role', 'alertdialog');
  dialog.setAttribute('aria-labelledby', `${name}-title`);
  dialog.setAttribute('aria-describedby', `${name}-message`);

  const heading = element('h2', title, 'font-size:18px;margin:0 0 8px;');
  // `pre-line` keeps the line breaks of the message, which HTML would otherwise fold into spaces.
  const text = element('p', message, 'margin:0 0 20px;white-space:pre-line;overflow-wrap:anywhere;');
  const row = element('div', '', 'display:flex;flex-wrap:wrap;justify-content:flex-end;gap:8px;');
  heading.id = `${name}-title`;
  text.id = `${name}-message`;
  dialog.append(heading, text, row);

  return new Promise((resolve) => {
    let chosen: string | null = null;
    for (const { key, label, style = 'default' } of buttons) {
      const look = `font:600 ${FONT};color:${COLORS[style]};background:none;border:0;border-radius:8px;`;
      const button = element('button', label, `${look}min-height:44px;padding:0 12px;cursor:pointer;`);
      button.type = 'button';
      button.onclick = () => {
        chosen = key;
        dialog.close();
      };
      row.append(button);
    }
    // Escape closes it as well; both count as dismissed.
    dialog.onclick = ({ target }) => target === dialog && dialog.close();
    // Every way of closing ends here. `chosen` is still null unless a button set it first, so
    // Escape resolves to null.
    dialog.onclose = () => {
      dialog.remove();
      resolve(chosen);
    };
    // The dialog must be in the document first: `showModal` throws on an element that is not
    // connected.
    document.body.append(dialog);
    dialog.showModal();
  });
}
