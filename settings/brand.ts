/** The brand that this build is made for. The native part may name another one at run time. */
export const BUILD_BRAND = 'veltrane';
