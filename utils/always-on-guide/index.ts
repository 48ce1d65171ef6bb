export { isAggressiveOemBrand } from './brands';
export { ALWAYS_ON_VPN_GUIDE_SHOWN_KEY, noteGuideShown } from './shown';
export { openBatteryOptimizationSettings, openSystemVpnSettings } from './system-settings';
