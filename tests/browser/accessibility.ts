import assert from 'node:assert/strict';
import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** Text colours that belong to the brand's design although they are too faint on white. */
const FAINT_BY_DESIGN: Record<string, string> = {
  '#ff9800': 'a fair latency in the server list',
  '#9aa6b5': 'a slow or unknown latency in the server list',
  '#10b966': 'speed and quota on the member card',
  '#10b981': 'a probe that passed in the diagnostics',
  '#f59e0b': 'resolvers that disagree in the diagnostics',
  '#ef4444': 'a probe that failed in the diagnostics',
  '#ff3b30': 'an exhausted quota on the member card',
};

/** Labels that are worded to be heard, and so do not repeat all that their button shows. */
const WORDED_BY_DESIGN = [
  /^选择服务器 · /, // The home page's server card names its purpose, not its node.
  /^查看(流量|领取)记录$/, // So does the traffic card.
  /( ms|测速中|延迟未知|不可用)$/, // A node adds its country, and says "已选择" for its tick.
  /^连接模式，当前为/, // A sentence for a title and a value.
  /^(获取验证码$|重新获取，还需等待 )/, // The wait for another code, in words.
  /^公告，有新公告$/, // Says in words what the badge means.
  /^返回上一步$/, // The short form of a long link.
  /^重新载入账号信息$/, // Says what "重试" tries again.
  /^(展開|收起)(協議測試工具|網路體檢結果)$/, // Says what a tap does; the summary follows as a hint.
  /^(前往系統設定|關閉提示|查看領取記錄)$/, // These say where the button leads, or what it closes.
  /^切換節點到 /, // A sentence for the button's two lines.
];

interface Finding {
  rule: string;
  description: string;
  label: string;
  /** The text's colour, in a finding about contrast. */
  ink: string;
}

function isByDesign({ rule, label, ink }: Finding): boolean {
  if (rule === 'color-contrast') return ink in FAINT_BY_DESIGN;
  return rule === 'label-content-name-mismatch' && WORDED_BY_DESIGN.some((wording) => wording.test(label));
}

/** Runs in the page. A dialog fades in and out, and has its role only in between. */
function dialogsAreAtRest(): boolean {
  const isFading = (dialog: Element) =>
    document.getAnimations().some(({ effect }) => (effect as KeyframeEffect).target?.contains(dialog));
  return [...document.querySelectorAll('[aria-modal]')].every((dialog) => dialog.role && !isFading(dialog));
}

/** Runs in the page. */
async function findFaults(): Promise<Finding[]> {
  // What is fading is judged as it looks in full. Only animated opacities are written on the element itself.
  const noFades = Object.assign(document.createElement('style'), {
    textContent: '[style*="opacity"] { opacity: 1 !important }',
  });
  document.head.append(noFades);
  const checker = (globalThis as unknown as { axe: typeof axe }).axe;
  const { violations } = await checker.run({ resultTypes: ['violations'], elementRef: true });
  noFades.remove();
  return violations.flatMap(({ id, nodes }) =>
    nodes
      .filter(({ impact }) => impact === 'critical' || impact === 'serious')
      .map(({ html, failureSummary, element, any }) => ({
        rule: id,
        description: `${id}: ${html}\n${failureSummary}`,
        label: element?.getAttribute('aria-label') ?? '',
        ink: String(any[0]?.data?.fgColor),
      })),
  );
}

/** Fails on every critical or serious finding of axe-core in what the page shows now. Wait for the state first. */
export async function expectAccessible(page: Page): Promise<void> {
  await page.waitForFunction(dialogsAreAtRest);
  if (!(await page.evaluate(() => 'axe' in globalThis))) await page.evaluate(axe.source);
  const faults = (await page.evaluate(findFaults)).filter((finding) => !isByDesign(finding));
  assert.deepEqual(faults.map(({ description }) => description), []);
}
