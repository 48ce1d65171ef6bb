export { keloFlags, type KeloFlagCode } from './flags';
export { keloIcons, type KeloIconKey } from './icons';
export { keloAssets } from './pictures';
