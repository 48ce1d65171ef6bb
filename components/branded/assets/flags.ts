/* eslint-disable @typescript-eslint/no-require-imports -- the bundler finds the pictures by these calls */
import { inFullSharpness } from '@/platform/picture';

/**
 * The keys are the codes a flag is looked up by. Britain is filed under uk, not under its ISO code
 * gb.
 */
export const keloFlags = inFullSharpness({
  us: require('@/assets/images/veltrane/flags/flag-us.png'),
  hk: require('@/assets/images/veltrane/flags/flag-hk.png'),
  jp: require('@/assets/images/veltrane/flags/flag-jp.png'),
  sg: require('@/assets/images/veltrane/flags/flag-sg.png'),
  uk: require('@/assets/images/veltrane/flags/flag-uk.png'),
  au: require('@/assets/images/veltrane/flags/flag-au.png'),
  kr: require('@/assets/images/veltrane/flags/flag-kr.png'),
  th: require('@/assets/images/veltrane/flags/flag-th.png'),
  cn: require('@/assets/images/veltrane/flags/flag-cn.png'),
  vn: require('@/assets/images/veltrane/flags/flag-vn.png'),
});

/**
 * Derived from the table, so adding a picture also adds its code, and a code without a picture
 * fails to compile.
 */
export type KeloFlagCode = keyof typeof keloFlags;
