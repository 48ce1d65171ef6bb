/*
 * Plays a payment provider's checkout on top of the shop's orders. A GET renders the page by the
 * order's stage: an open order shows its code and two buttons, any other its outcome. A button
 * posts to the pay or fail route, which moves the order in the shop and redirects back, so that
 * the next GET reads the new stage. The shop holds that state; nothing is kept here between
 * requests.
 */
import type { Reply } from '../exchange';
import { createRouter } from '../router';
import { merchantOrderId, PAYMENT_HOST, type Order, type OrderStage } from '../shop';
import { codeCells, codePng } from './code-picture';
import type { Stage } from './stage';

export const PARTNER_IMAGE_URL = 'https://static.paypartner.test/badge.png';

/**
 * The order number alone is the seed, so the PNG and the canvas of one order show the same cells
 * on each load.
 */
const cellsOf = (orderId: number) => codeCells(`order ${orderId}`);
export const qrPng = (orderId: number) => codePng(cellsOf(orderId));

const STYLE = `
  * { box-sizing: border-box; margin: 0 }
  body { padding: 16px; background: #f2f4f8; color: #1b2233; font: 15px/1.5 system-ui, sans-serif; text-align: center }
  main { display: grid; gap: 12px; max-width: 400px; margin: auto; padding: 20px; border-radius: 16px; background: #fff }
  h1 { font-size: 18px; overflow-wrap: anywhere }
  p { color: #5a6478; font-size: 13px; overflow-wrap: anywhere }
  .amount { color: inherit; font-size: 32px; font-weight: 700; line-height: 1.2 }
  .pair { display: grid; grid-template-columns: 1fr 1fr; gap: 12px }
  .pair img, canvas { width: 100%; padding: 10px; border: 1px solid #dde2ec; border-radius: 12px; image-rendering: pixelated }
  button, a { padding: 12px; border: 0; border-radius: 12px; background: #eef1f7; color: inherit; font: inherit; font-weight: 600 }
  a { text-decoration: none }
  button { cursor: pointer }
  .pay { background: #1f5fe0; color: #fff }
  footer { display: flex; gap: 12px; align-items: center; justify-content: center; margin-top: 16px; text-align: left }`;

/**
 * Writes four characters as numeric references, "<" as "&#60;", so that a product's text can't
 * open a tag. A single quote passes unchanged: use the result only in text or between double
 * quotes.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

const UNPAID_HEADINGS: Partial<Record<OrderStage, string>> = { failed: '付款未完成', expired: '订单已过期' };

function outcome({ stage, paidAt }: Order): string {
  // A payment time outweighs the stage: with one set, even a failed order reads as paid. Without
  // one, a stage that has no heading above reads as still being confirmed.
  const heading = paidAt === null ? (UNPAID_HEADINGS[stage] ?? '付款确认中') : '付款成功';
  return `<h1>${heading}</h1><p>请关闭此页面，返回应用查看订单。</p>`;
}

/** Its addresses are relative, so that the page works both under its own name and where the service plays it. */
function waysToPay({ orderId }: Order): string {
  // At /orders/7 the address "7/pay" leads to /orders/7/pay, since a relative address replaces the
  // last part of the path. The canvas is 232 wide because 29 cells of 8 pixels fill it exactly.
  return `
    <div class="pair">
      <img id="qr-image" src="${orderId}/qr.png" alt="付款二维码" width="232">
      <canvas id="qr-canvas" role="img" aria-label="备用付款二维码" width="232" height="232"></canvas>
    </div>
    <p>长按二维码可保存图片</p>
    <a id="app-link" href="walletpay://pay?order=${orderId}">打开付款应用</a>
    <form class="pair" method="post">
      <button formaction="${orderId}/fail">付款失败</button>
      <button formaction="${orderId}/pay" class="pay">确认付款</button>
    </form>
    <script>
      const pen = document.getElementById('qr-canvas').getContext('2d');
      ${JSON.stringify(cellsOf(orderId))}.forEach((row, y) => row.forEach((isDark, x) => {
        pen.fillStyle = isDark ? '#000' : '#fff';
        pen.fillRect(x * 8, y * 8, 8, 8);
      }));
    </script>`;
}

function page(order: Order): string {
  const { displayName, paymentAmount } = order.product;
  const isOpen = order.stage === 'open';
  return `<!doctype html>
    <html lang="zh-CN">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>收银台</title>
    <style>${STYLE}</style>
    <main>
      ${isOpen ? '<h1>扫码付款</h1>' : outcome(order)}
      <p class="amount">¥${escaped(paymentAmount)}</p>
      <p>${escaped(displayName)} · 订单号 ${merchantOrderId(order)}</p>
      ${isOpen ? waysToPay(order) : ''}
    </main>
    <footer>
      <img id="partner-image" alt="合作机构" width="40" height="40">
      <p>本地服务的模拟收银台<br>不会产生任何扣款</p>
    </footer>
    <script>
      const partner = new URL('${PARTNER_IMAGE_URL}');
      const played = '//' + partner.host + '.localhost:' + location.port + '/@host/' + partner.host + partner.pathname;
      document.getElementById('partner-image').src = location.pathname.startsWith('/@host/') ? played : partner;
    </script>`;
}

/**
 * Without "no-store" a browser might show a stored page with the old stage after a button was
 * pressed.
 */
const content = (type: string, body: string | Uint8Array): Reply => ({
  status: 200,
  headers: { 'content-type': type, 'cache-control': 'no-store' },
  body,
});

/** The payment provider's page of an order. Its buttons stand in for the member's wallet. */
export function playPaymentPage({ play, state: { shop } }: Stage): void {
  const ofOrder =
    (handle: (order: Order) => Reply) =>
    ({ params }: { params: Record<string, string> }): Reply => {
      // Looked up on each request, so a handler sees the current stage. The numbers are compared
      // as text: "07" does not find order 7.
      const order = shop.orders().find((one) => String(one.orderId) === params['id']);
      return order ? handle(order) : { status: 404, body: '查无此订单' };
    };

  const endAs = (end: OrderStage) =>
    ofOrder(({ orderId, stage }) => {
      // Only an open order moves, so a second press, or one in an old tab, changes nothing and
      // just leads back to the page.
      if (stage === 'open') shop.move(orderId, end);
      // A 303 makes the browser fetch the page with GET, so that a reload does not post again.
      return { status: 303, headers: { location: `/orders/${orderId}` } };
    });

  play(PARTNER_IMAGE_URL, () => content('image/png', codePng(codeCells('partner'))));
  play(
    PAYMENT_HOST,
    createRouter({
      'GET /orders/:id': ofOrder((order) => content('text/html; charset=utf-8', page(order))),
      'GET /orders/:id/qr.png': ofOrder(({ orderId }) => content('image/png', qrPng(orderId))),
      'POST /orders/:id/pay': endAs('applied'),
      'POST /orders/:id/fail': endAs('failed'),
    }),
  );
}
