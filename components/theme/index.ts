export { actionDisabled, actionGradient, BrandColors, Colors, THEMES, theme, type ThemePalette, warningColors } from './palette';
export { column, Fonts, minTouch, radius, shadows, space, steadyDigits, type } from './scale';
export { SharedStyles } from './shared-styles';
