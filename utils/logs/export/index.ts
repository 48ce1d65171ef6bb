export { copyOrShareLogText, describeCopyResult, type CopyOrShareOptions, type CopyOrShareResult } from './copy-or-share';
export { buildDayExport } from './day-export';
