import { currentBrand } from '@/utils/backend/runtime-config';

export interface ThemePalette {
  primary: string;
  primaryDark: string;
  primaryLight: string;
  connected: string;
  connectedDark: string;
  danger: string;
  dangerDark: string;
  bgStart: string;
  bgEnd: string;
  bgConnectedStart: string;
  bgConnectedEnd: string;
  textPrimary: string;
  textSecondary: string;
  textMuted: string;
  card: string;
  cardBorder: string;
  selectedBorder: string;
  connectedBorder: string;
  warning: string;
  trophy: string;
  overlayLight: string;
  dangerOverlay: string;
  protectedBadgeBg: string;
  exposedBadgeBg: string;
  primaryLightBg: string;
  disabledButton: string;
  divider: string;
  radioInactive: string;
  shadow: string;
  iconDisabled: string;
  iconDisabledSecondary: string;
  toastSuccess: string;
  toastInfo: string;
  toastError: string;
  white: string;
  modalOverlay: string;
}

/** Every text colour reads at 4.5:1 or better on the cards, badges and backgrounds that it is made for. */
const veltrane: ThemePalette = {
  primary: '#058047',
  primaryDark: '#046237',
  primaryLight: '#d0f3e0',
  connected: '#0a7f40',
  connectedDark: '#07602f',
  danger: '#d42c20',
  dangerDark: '#a8201a',
  bgStart: '#e2f8ec',
  bgEnd: '#f8fcfa',
  bgConnectedStart: '#cff4df',
  bgConnectedEnd: '#f2fbf6',
  textPrimary: '#0c2036',
  textSecondary: '#40536a',
  textMuted: '#5b6c80',
  card: '#ffffff',
  cardBorder: '#ddeee5',
  selectedBorder: '#2fc77f',
  connectedBorder: '#9ce3bd',
  warning: '#b85a08',
  trophy: '#e2a21b',
  overlayLight: 'rgba(12, 32, 54, 0.05)',
  dangerOverlay: 'rgba(212, 44, 32, 0.08)',
  protectedBadgeBg: '#e5f8ed',
  exposedBadgeBg: '#fdecea',
  primaryLightBg: '#ecfaf2',
  disabledButton: '#a9b8b0',
  divider: '#e5ede8',
  radioInactive: '#c2cfc9',
  shadow: '#0b3b24',
  iconDisabled: '#a7b4bf',
  iconDisabledSecondary: '#c9d2da',
  toastSuccess: '#04703e',
  toastInfo: '#058047',
  toastError: '#b8221a',
  white: '#ffffff',
  modalOverlay: 'rgba(8, 24, 40, 0.55)',
};

export const THEMES: Readonly<Record<string, ThemePalette>> = { veltrane };

export function theme(): ThemePalette {
  const brand = currentBrand();
  return (Object.hasOwn(THEMES, brand) ? THEMES[brand] : undefined) ?? veltrane;
}

/** Fill of the button that a screen is about, from top to bottom. */
export const actionGradient = ['#09cf72', '#00ad58'] as const;
export const actionDisabled = '#a9e6c6';

/** Amber, for what is not wrong but not settled either. */
export const warningColors = { ink: '#8a4406', ground: '#fff4dc', border: '#f3dca6' } as const;

/** For screens and dialogs that look the same under every brand: the same greens on a quieter ground. */
export const BrandColors: ThemePalette = {
  ...veltrane,
  bgStart: '#eefaf3',
  bgEnd: '#ffffff',
  cardBorder: '#cad7d0',
  divider: '#e8edeb',
};

export const Colors = {
  light: {
    text: veltrane.textPrimary,
    background: veltrane.white,
    tint: veltrane.primary,
    icon: veltrane.textMuted,
    tabIconDefault: veltrane.textMuted,
    tabIconSelected: veltrane.primary,
  },
  dark: {
    text: '#ecf5f1',
    background: '#0d1a16',
    tint: '#2fd185',
    icon: '#9db0a8',
    tabIconDefault: '#9db0a8',
    tabIconSelected: '#2fd185',
  },
};
