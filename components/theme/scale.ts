import { type TextStyle, type ViewStyle } from 'react-native';

export const space = { xs: 4, sm: 8, md: 16, lg: 24, xl: 32 };

export const Fonts = { sans: 'normal', serif: 'serif', rounded: 'normal', mono: 'monospace' };

/** Text styles without colour. Line heights leave room for Chinese characters, which fill their box. */
export const type = {
  /** One short word or number that the screen is about. */
  display: { fontSize: 28, lineHeight: 36, fontWeight: '800' },
  /** Heading of a page's content. */
  title: { fontSize: 22, lineHeight: 30, fontWeight: '700' },
  /** Page name in a header, heading of a card or a dialog. */
  heading: { fontSize: 17, lineHeight: 24, fontWeight: '700' },
  body: { fontSize: 15, lineHeight: 22, fontWeight: '400' },
  /** Title of a row; a value that counts. */
  strong: { fontSize: 15, lineHeight: 22, fontWeight: '600' },
  button: { fontSize: 16, lineHeight: 22, fontWeight: '700' },
  /** Second line of a row, name of a field. */
  label: { fontSize: 13, lineHeight: 19, fontWeight: '500' },
  /** Badges, footers, hints. */
  caption: { fontSize: 12, lineHeight: 17, fontWeight: '500' },
} as const satisfies Record<string, TextStyle>;

/** Digits of equal width, for values that change while they are read. */
export const steadyDigits: TextStyle = { fontVariant: ['tabular-nums'] };

export const radius = { sm: 8, md: 12, lg: 16, xl: 22, pill: 999 };

/** Soft light from above; `raised` is for what floats or asks to be pressed. */
export const shadows = {
  card: { boxShadow: '0px 4px 16px rgba(11, 59, 36, 0.07)' },
  raised: { boxShadow: '0px 8px 20px rgba(0, 120, 62, 0.22)' },
  notice: { boxShadow: '0px 4px 12px rgba(8, 24, 40, 0.18)' },
  dialog: { boxShadow: '0px 16px 48px rgba(8, 24, 40, 0.24)' },
};

/** Smallest side of anything that can be tapped. */
export const minTouch = 48;

/** Widest column of content; broader windows (tablets, browsers) centre it. */
export const column = { width: '100%', maxWidth: 560, alignSelf: 'center' } as const satisfies ViewStyle;
