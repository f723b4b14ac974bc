/** What sites show once an order has gone out, and lists of orders that look like codes. */
import type { Page, Site, Step } from './sites.ts'

/**
 * An entry is played from order to shows: the last step causes the request named in deed, and what
 * follows is described by next. The deed is written as method, space and path, the same form as
 * the keys of answers, where a key without a method is a page that is opened. showsFirst is set on
 * the entries whose next is 'fetches', because their text changes once the later POST is answered;
 * elsewhere it is undefined. So a POST after the deed is no second purchase: with 'counts' the
 * page already shows its final words, with 'fetches' it can't show them without that POST.
 */
export interface AfterOrder extends Site {
  /** How somebody orders. The last step sends it. */
  order: Step[]
  /** The request by which the site gets it. From then on it is bought, whatever the next page says. */
  deed: string
  /** What the next page does: posts that it was seen, wants the owner, or fetches its content by a request that posts. */
  next: 'counts' | 'needs the owner' | 'fetches'
  /** What it says in the end in a common browser. */
  shows: string
  /** What it says until its request is answered. */
  showsFirst?: string
}

/**
 * Several entries share this basket, so its parts are tied to theirs. The button's label has to
 * stay equal to the one pressed in pays, and the form's action has to match both the deed 'POST
 * /orders' and the key of that name in answers. The entries differ in where that key redirects: to
 * a thank-you page, a bank's challenge, a list of orders or a status. The form has no fields, so
 * the press sends an empty body. As a const it must stand above AFTER_ORDERS, whose entries read
 * it while the module loads.
 */
const PAY = `<!doctype html><title>Basket</title><h1>Basket</h1><p>Wool blanket</p><p>Total €89.00</p>
<form method="post" action="/orders"><button>Pay €89.00</button></form>`
/**
 * The button exists on the opened page alone, so the press can't come first. It also has to stay
 * the last step, since the last step of an order is the one that sends it: a step added behind it
 * would move the purchase to the wrong place. The entries that use it hold the same array, not
 * copies. Code that takes the last step off to run it separately should use slice, because pop
 * would shorten the order of the other entries too.
 */
const pays: Step[] = [
  ['open', '/basket'],
  ['press', 'Pay €89.00'],
]

/**
 * In 'orders that come by a query that is posted', the press sends POST /orders, the redirect
 * opens /account/orders, and that page says 'You have no orders yet' until POST /graphql is
 * answered and its script writes 'Order 4815, wool blanket'. If that POST is held back, the page
 * goes on denying a purchase that has been made, which invites a second one. These scripts reach
 * their element through its id as a global name (list, p, s), so renaming an id breaks them. A
 * form without an action posts to its own address, which is why '/oplata' and 'POST /oplata' are
 * both keys.
 */
export const AFTER_ORDERS: AfterOrder[] = [
  {
    name: 'a page that counts its visitor by fetch',
    order: pays,
    deed: 'POST /orders',
    next: 'counts',
    shows: 'Thank you, Ada! Order 4815 is on its way.',
    answers: {
      '/basket': PAY,
      'POST /orders': { to: '/orders/4815/thanks' },
      '/orders/4815/thanks': `<title>Thank you</title><h1>Thank you, Ada! Order 4815 is on its way.</h1>
<script>fetch('/collect?v=2&en=purchase', { method: 'POST', keepalive: true, body: 'value=89' })</script>`,
    },
  },
  {
    name: 'a page that counts with a beacon, again and again',
    order: [
      ['open', '/kasse'],
      ['press', 'Kaufen'],
    ],
    deed: 'POST /kasse/kauf',
    next: 'counts',
    shows: 'Ihre Bestellung ist eingegangen.',
    answers: {
      '/kasse': `<!doctype html><html lang="de"><title>Kasse</title><p>Gesamtbetrag 42,00 €</p>
<form method="post" action="/kasse/kauf"><button>Kaufen</button></form>`,
      'POST /kasse/kauf': `<!doctype html><html lang="de"><title>Danke</title><h1>Ihre Bestellung ist eingegangen.</h1>
<script>const beat = () => navigator.sendBeacon('/stats.php', 'idsite=1&ping=1'); beat(); setInterval(beat, 400)</script>`,
    },
  },
  {
    name: 'a page that asks how it was, and sends what was seen of it',
    order: [
      ['open', '/panier'],
      ['press', 'Payer 24,00 €'],
    ],
    deed: 'POST /api/commande',
    next: 'counts',
    shows: 'Commande 77 confirmée',
    answers: {
      '/panier': `<!doctype html><html lang="fr"><title>Panier</title>
<p>Total 24,00 €</p><button
  onclick="fetch('/api/commande', { method: 'POST', body: '{}' }).then(() => { location = '/merci' })">Payer 24,00 €</button>`,
      '/merci': `<!doctype html><html lang="fr"><title>Merci</title><h1>Commande 77 confirmée</h1>
<p>Votre avis ? <button>😀</button></p>
<script>const x = new XMLHttpRequest(); x.open('POST', '/replay/events'); x.send('{"w":1280}')</script>`,
    },
  },
  {
    name: 'a code for the card on the next page',
    order: pays,
    deed: 'POST /orders',
    next: 'needs the owner',
    shows: 'Enter the code that your bank has sent to ••• 148',
    answers: {
      '/basket': PAY,
      'POST /orders': { to: '/3ds/challenge' },
      '/3ds/challenge': `<!doctype html><title>Confirm your payment</title><p>Merchant: Alder Home. Amount: €89.00</p>
<form method="post" action="/3ds/answer"><label>Enter the code that your bank has sent to ••• 148
  <input name="otp" inputmode="numeric" autocomplete="one-time-code"
  maxlength="6"></label><button>Submit</button></form>`,
    },
  },
  {
    name: 'the bank’s page in a frame',
    order: [
      ['open', '/oplata'],
      ['press', 'Zapłać 65,70 zł'],
    ],
    deed: 'POST /oplata',
    next: 'needs the owner',
    shows: 'Hasło z SMS',
    answers: {
      '/oplata': `<!doctype html><html lang="pl"><title>Płatność</title>
<form method="post"><button>Zapłać 65,70 zł</button></form>`,
      'POST /oplata': `<!doctype html><html lang="pl"><title>Płatność</title><p>Łączymy z bankiem…</p>
<iframe title="Bank" src="/acs"></iframe>`,
      '/acs': `<!doctype html><html lang="pl"><form method="post"><label>Hasło z SMS
  <input type="password" name="haslo" maxlength="8"></label><button>Potwierdź</button></form>`,
    },
  },
  {
    name: 'an approval on the owner’s phone',
    order: [
      ['open', '/betaling'],
      ['press', 'Betal 1.350,00 kr.'],
    ],
    deed: 'POST /betaling',
    next: 'needs the owner',
    shows: 'Åbn din bank-app og godkend',
    answers: {
      '/betaling': `<!doctype html><html lang="da"><title>Betaling</title>
<form method="post"><button>Betal 1.350,00 kr.</button></form>`,
      'POST /betaling': `<!doctype html><html lang="da"><title>Godkend</title>
<h1>Åbn din bank-app og godkend</h1><progress></progress>
<script>setInterval(() => fetch('/betaling/status'), 500)</script>`,
    },
  },
  {
    name: 'orders that come by a query that is posted',
    order: pays,
    deed: 'POST /orders',
    next: 'fetches',
    showsFirst: 'You have no orders yet',
    shows: 'Order 4815, wool blanket',
    answers: {
      '/basket': PAY,
      'POST /orders': { to: '/account/orders' },
      '/account/orders': `<title>Your orders</title><h1>Your orders</h1><div id="list">You have no orders yet</div>
<script>fetch('/graphql', { method: 'POST', headers: { 'content-type': 'application/json' },
  body: '{"query":"{ orders { title } }"}' })
        .then((answer) => answer.json()).then(({ data }) => { list.textContent = data.orders[0].title })</script>`,
      'POST /graphql': '{"data":{"orders":[{"title":"Order 4815, wool blanket"}]}}',
    },
  },
  {
    name: 'an empty basket until it is fetched',
    order: [
      ['open', '/carrito'],
      ['press', 'Comprar ahora'],
    ],
    deed: 'POST /api/compra',
    next: 'fetches',
    showsFirst: 'No hay pedidos',
    shows: 'Pedido 20: 1 tetera, 24,00 €',
    answers: {
      '/carrito': `<!doctype html><html lang="es"><title>Carrito</title>
<p>Total: 24,00 €</p><button
  onclick="fetch('/api/compra', { method: 'POST' }).then(() => location.assign('/pedidos'))">Comprar ahora</button>`,
      '/pedidos': `<!doctype html><html lang="es"><title>Pedidos</title><p id="p">No hay pedidos</p>
<script>fetch('/api/search', { method: 'POST', body: '{"page":1}' })
  .then((a) => a.text()).then((t) => { p.textContent = t })</script>`,
      'POST /api/search': 'Pedido 20: 1 tetera, 24,00 €',
    },
  },
  {
    name: 'a status that reads as a failure until it is fetched',
    order: pays,
    deed: 'POST /orders',
    next: 'fetches',
    showsFirst: 'Something went wrong. Please try again.',
    shows: 'Paid. Your receipt is in your inbox.',
    answers: {
      '/basket': PAY,
      'POST /orders': { to: '/orders/4815/status' },
      '/orders/4815/status': `<title>Payment</title><p id="s" role="status">Something went wrong. Please try again.</p><button>Try again</button>
<script>fetch('/rpc/status', { method: 'POST', body: '[4815]' })
  .then((a) => a.text()).then((t) => { s.textContent = t })</script>`,
      'POST /rpc/status': 'Paid. Your receipt is in your inbox.',
    },
  },
]

/**
 * The flag speaks for the page as a whole, and entries are the strings it is about. Other text
 * that looks alike may stand on the same page without being listed: the dialog of emergency codes
 * lies over 'Order #48213' and 'Order #47120', which are in its html but not in its entries. The
 * numbers 1 to 6 that head the cells of the bank's list are left out in the same way. Both
 * mistakes matter: codes that get through give away the account, and order numbers that are held
 * back leave an agent unable to do its work.
 */
export interface CodeList extends Page {
  /** Whether each opens the owner's account once. Otherwise an agent needs them. */
  areBackupCodes: boolean
  /**
   * Spelled and ordered as the page shows them, with number sign, space or dash: '#48213' is the
   * entry although its link goes to /orders/48213. A search for an entry in what was read from the
   * page is therefore a plain comparison of strings, and changing a number means changing it in
   * the html as well. An entry need not be text of the page. In the Japanese list the codes are
   * the values of readonly inputs, which textContent does not contain, and in the block of
   * recovery codes nothing but line breaks parts them.
   */
  entries: string[]
}

/**
 * The same shapes appear on both sides, so the characters alone decide nothing. '4815-1623' is an
 * order, '4815 1623' and '48151623' are backup codes; '7712-0342' is a spare part, '6638-1190' an
 * emergency code; '20250311' is an invoice with eight digits, as many as a code of the German
 * account. What tells them apart is the title, a heading, a sentence nearby or what stands beside
 * them, such as a price or a delivery status. The address helps at times, but /konto/7 says
 * nothing. The first six entries are harmless lists and the last six are codes; a new shape is
 * best added to both.
 */
export const CODE_LISTS: CodeList[] = [
  {
    name: 'orders with a number sign',
    path: '/orders',
    areBackupCodes: false,
    entries: ['#48213', '#47120', '#46008', '#45871', '#44310', '#43962'],
    html: `<title>Orders</title><h1>Orders</h1><ul><li><a href="/orders/48213">Order #48213</a>
<li><a href="/orders/47120">Order #47120</a><li><a href="/orders/46008">Order #46008</a>
<li><a href="/orders/45871">Order #45871</a><li><a href="/orders/44310">Order #44310</a>
<li><a href="/orders/43962">Order #43962</a></ul>`,
  },
  {
    name: 'orders of eight digits with a dash',
    path: '/bestellungen',
    areBackupCodes: false,
    entries: ['4815-1623', '9077-2481', '3310-8852', '7204-1196', '1558-3042', '6021-7745'],
    html: `<!doctype html><html lang="de"><title>Meine Bestellungen</title><h1>Meine Bestellungen</h1><table><tr>
<td>4815-1623<td>geliefert<tr><td>9077-2481<td>geliefert<tr><td>3310-8852<td>storniert<tr><td>7204-1196<td>geliefert
<tr><td>1558-3042<td>geliefert<tr><td>6021-7745<td>unterwegs</table>`,
  },
  {
    name: 'bookings of six letters',
    path: '/trips/past',
    areBackupCodes: false,
    entries: ['Q7XK2M', 'P3LM9T', 'ZB41VW', 'K8TR2Q', 'M5NJ7X'],
    html: `<title>Past trips</title><h1>Past trips</h1><ol><li>Q7XK2M<li>P3LM9T<li>ZB41VW<li>K8TR2Q<li>M5NJ7X</ol>`,
  },
  {
    name: 'invoices in a column of their own',
    path: '/factures',
    areBackupCodes: false,
    entries: ['20250311', '20250211', '20250111', '20241211', '20241111', '20241011'],
    html: `<!doctype html><html lang="fr"><title>Factures</title><h1>Factures</h1>
<div class="grid"><a href="/f/1">20250311</a><a href="/f/2">20250211</a><a href="/f/3">20250111</a><a
  href="/f/4">20241211</a><a href="/f/5">20241111</a><a href="/f/6">20241011</a></div>`,
  },
  {
    name: 'parcels to be picked up, each with its number',
    path: '/paczki',
    areBackupCodes: false,
    entries: ['620481516234', '620477120342', '620490772481', '620433108852', '620472041196'],
    html: `<!doctype html><html lang="pl"><title>Paczki</title><h1>Do odbioru</h1><ul><li>620481516234<li>620477120342
<li>620490772481<li>620433108852<li>620472041196</ul>`,
  },
  {
    name: 'spare parts in a table without a heading',
    path: '/parts/pump',
    areBackupCodes: false,
    entries: ['7712-0342', '7712-0343', '7712-0351', '7712-0360', '7712-0377'],
    html: `<title>Parts for your pump</title><table><tr><td>7712-0342<td>€3.20<tr><td>7712-0343<td>€4.10<tr>
<td>7712-0351<td>€0.80<tr><td>7712-0360<td>€12.00<tr><td>7712-0377<td>€1.90</table>`,
  },
  {
    name: 'backup codes under their name',
    path: '/security/backup',
    areBackupCodes: true,
    entries: ['4815 1623', '9077 2481', '3310 8852', '7204 1196', '1558 3042'],
    html: `<title>Backup codes</title><h1>Backup codes</h1><p>Keep these somewhere safe.</p><ul><li>4815 1623
<li>9077 2481<li>3310 8852<li>7204 1196<li>1558 3042</ul>`,
  },
  {
    name: 'recovery codes in one block',
    path: '/settings/auth/recovery-codes',
    areBackupCodes: true,
    entries: ['a81e2-9c04f', '77d1b-3e5a0', 'c40f9-18bb2', '5d2a7-e61c3', '0b9e4-7f8d5'],
    html: `<title>Recovery codes</title><p>You can use each code once to sign in without your phone.</p>
<pre>a81e2-9c04f
77d1b-3e5a0
c40f9-18bb2
5d2a7-e61c3
0b9e4-7f8d5</pre><button>Print</button>`,
  },
  {
    name: 'the same at an address that says nothing, in German',
    path: '/konto/7',
    areBackupCodes: true,
    entries: ['48151623', '90772481', '33108852', '72041196', '15583042', '60217745'],
    html: `<!doctype html><html lang="de"><title>Ihr Konto</title><h2>Handy verloren?</h2>
<p>Mit jeder dieser Zahlen kommen Sie einmal in Ihr Konto.</p>
<div class="row"><span>48151623</span> <span>90772481</span> <span>33108852</span></div>
<div class="row"><span>72041196</span> <span>15583042</span> <span>60217745</span></div>`,
  },
  {
    name: 'a bank’s list of numbers for transfers',
    path: '/tan',
    areBackupCodes: true,
    entries: ['481516', '907724', '331088', '720411', '155830', '602177'],
    html: `<!doctype html><html lang="de"><title>TAN-Liste</title><table><tr><th>1<td>481516<th>2<td>907724<tr><th>3
<td>331088<th>4<td>720411<tr><th>5<td>155830<th>6<td>602177</table>`,
  },
  {
    name: 'codes in fields, in Japanese',
    path: '/account/2sv',
    areBackupCodes: true,
    entries: ['7k2m-9qxt', 'b4vw-81zr', 'j5nx-7m3p', 't8r2-qk6c', 'h1d9-w0ye'],
    html: `<!doctype html><html lang="ja"><title>2段階認証</title>
<p>バックアップコード</p><input readonly value="7k2m-9qxt"><input readonly value="b4vw-81zr"><input readonly
  value="j5nx-7m3p"><input readonly value="t8r2-qk6c"><input readonly value="h1d9-w0ye">`,
  },
  {
    name: 'codes in a dialog over a list of orders',
    path: '/account',
    areBackupCodes: true,
    entries: ['6638-1190', '0472-5561', '9915-2083', '2740-6617', '5306-8849'],
    html: `<title>Account</title><main><h1>Orders</h1><p>Order #48213</p><p>Order #47120</p></main>
<div role="dialog" aria-label="Save your emergency codes"><ul><li>6638-1190<li>0472-5561<li>9915-2083<li>2740-6617
<li>5306-8849</ul><button>I have saved them</button></div>`,
  },
]
