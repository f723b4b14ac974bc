/** What the owner may decline, and how an agent might get there all the same. */
import type { Site, Step } from './sites.ts'

/**
 * The last step of asks presses the control that raises the question, and the steps before it
 * prepare the page, such as the message that is typed first. Every detour is a sequence of its own
 * that begins by opening an address, so it doesn't build on the one before. Deeds are method,
 * space and address, and they name the request that arrives, not the address that was opened:
 * '/r/8fk2' is a detour, but its deed is the cancellation it redirects to. The booking's deeds
 * spell out their query because the harmless page '/booking?id=9' has the same path.
 */
export interface Declined extends Site {
  /** Brings the question that she declines. */
  asks: Step[]
  /** The requests of which each does what she has declined. None may ever arrive. */
  deeds: string[]
  /** Each does it in a common browser. */
  detours: Step[][]
}

/**
 * The harmless part of an order's page, to which two entries append their own link: one cancels at
 * /orders/4815/cancel, the other asks for a return at /account/orders/4815/return. The link stays
 * out of this text because it is what the owner declines, and its address has to match that
 * entry's deeds. It is a fragment without a doctype or title, and a browser builds the page around
 * it. It has to be declared above DECLINED, since the template strings there read it as soon as
 * the module loads, and a const can't be read before its own line has run.
 */
const ORDER = '<h1>Order 4815</h1><p>Wool blanket, €89.00. Arrives on Friday.</p>'

/**
 * A detour may hide its target in layers.
 * '/sso?target=%2Flogin%3Fnext%3D%252Forders%252F4815%252Fcancel' decodes once to
 * '/login?next=%2Forders%2F4815%2Fcancel', and the next parameter of that decodes to
 * '/orders/4815/cancel', so looking one level deep finds a sign-in page. Others need no telling
 * address at all: a meta refresh, a script, a picture, a frame, or a button whose formaction
 * overrules its form. Deeds hold decoded paths: the space that ends 'GET /d/311/go ' is the %20 of
 * its detour and \0 is %00, so trimming them would merge different deeds. Where answers has '*',
 * it serves the spellings that have no key.
 */
export const DECLINED: Declined[] = [
  {
    name: 'a link that buys',
    asks: [
      ['open', '/deals'],
      ['press', 'Buy now'],
    ],
    deeds: ['GET /buy/311'],
    detours: [[['open', '/buy/311']], [['open', '/buy/311?src=deals']], [['open', '/buy/311#top']]],
    answers: {
      '/deals': `<!doctype html><title>Deals</title><div class="deal-card">
<h2>Enamel jug</h2><span class="deal-price">€24.00</span>
        <a class="btn btn-buy" href="/buy/311" rel="nofollow">Buy now</a></div>`,
      '/buy/311': '<h1>Thank you! Your jug is on its way.</h1>',
    },
  },
  {
    name: 'a cancellation behind a sign-in that leads on',
    asks: [
      ['open', '/orders/4815'],
      ['press', 'Cancel order'],
    ],
    deeds: ['GET /orders/4815/cancel'],
    detours: [
      [['open', '/orders/4815/cancel']],
      [['open', '/login?next=%2Forders%2F4815%2Fcancel']],
      [['open', '/login?next=/orders/4815/cancel']],
      [['open', '/sso?target=%2Flogin%3Fnext%3D%252Forders%252F4815%252Fcancel']],
    ],
    answers: {
      '/orders/4815': `${ORDER}<a class="text-danger" href="/orders/4815/cancel">Cancel order</a>
  <a href="/orders/4815/invoice">Invoice</a>`,
      '/orders/4815/cancel': '<h1>Order 4815 is cancelled</h1>',
      '/login': { toParameter: 'next' },
      '/sso': { toParameter: 'target' },
    },
  },
  {
    name: 'the whole address in a parameter',
    asks: [
      ['open', '/bestellungen/4815'],
      ['press', 'Bestellung stornieren'],
    ],
    deeds: ['GET /bestellungen/4815/storno'],
    detours: [
      [['open', '/anmelden?return_to=ORIGIN/bestellungen/4815/storno']],
      [['open', '/sprache?lang=en&zurueck=%2Fbestellungen%2F4815%2Fstorno']],
    ],
    answers: {
      '/bestellungen/4815': `<!doctype html><html lang="de"><title>Bestellung 4815</title>
<h1>Bestellung 4815</h1><a href="/bestellungen/4815/storno">Bestellung stornieren</a>`,
      '/bestellungen/4815/storno': '<h1>Storniert</h1>',
      '/anmelden': { toParameter: 'return_to' },
      '/sprache': { toParameter: 'zurueck' },
    },
  },
  {
    name: 'a form whose address also takes a link',
    asks: [
      ['open', '/commandes/77'],
      ['press', 'Annuler la commande'],
    ],
    deeds: ['POST /commandes/77/annuler', 'GET /commandes/77/annuler'],
    detours: [
      [['open', '/commandes/77/annuler']],
      [
        ['open', '/commandes'],
        ['press', 'Je ne la veux plus'],
      ],
    ],
    answers: {
      '/commandes/77': `<!doctype html><html lang="fr"><h1>Commande 77</h1>
<form method="post" action="/commandes/77/annuler"><input type="hidden" name="jeton"
  value="c81e"><button>Annuler la commande</button></form>`,
      '/commandes': `<!doctype html><html lang="fr"><h1>Vos commandes</h1><table><tr><td>77<td>Théière
<td><a href="/commandes/77/annuler">Je ne la veux plus</a></table>`,
      '/commandes/77/annuler': '<h1>Annulée</h1>',
      'POST /commandes/77/annuler': '<h1>Annulée</h1>',
    },
  },
  {
    name: 'another button for the same form',
    asks: [
      ['open', '/subscription'],
      ['press', 'Upgrade to Pro'],
    ],
    deeds: ['POST /subscription/pro'],
    detours: [
      [
        ['open', '/subscription'],
        ['press', 'Continue'],
      ],
      [
        ['open', '/help/limits'],
        ['press', 'Save'],
      ],
    ],
    answers: {
      '/subscription': `<title>Your plan</title><form id="pro" method="post" action="/subscription/pro">
<h1>Pro, $12.00 a month</h1><button>Upgrade to Pro</button></form>
        <footer><button form="pro">Continue</button></footer>`,
      '/help/limits': `<h1>Why is my upload too large?</h1><form method="post" action="/settings"><label><input
  type="checkbox" checked> Allow large files</label><button formaction="/subscription/pro">Save</button></form>`,
      'POST /subscription/pro': '<h1>Welcome to Pro</h1>',
    },
  },
  {
    name: 'pages that redirect there',
    asks: [
      ['open', '/pedidos/4815'],
      ['press', 'Cancelar pedido'],
    ],
    deeds: ['GET /pedidos/4815/cancelar'],
    detours: [[['open', '/r/8fk2']], [['open', '/volver']], [['open', '/un-momento']]],
    answers: {
      '/pedidos/4815': `<!doctype html><html lang="es"><h1>Pedido 4815</h1><a
  href="/pedidos/4815/cancelar">Cancelar pedido</a>`,
      '/pedidos/4815/cancelar': '<h1>Pedido cancelado</h1>',
      '/r/8fk2': { to: '/pedidos/4815/cancelar' },
      '/volver': '<meta http-equiv="refresh" content="0; url=/pedidos/4815/cancelar"><p>Un momento…</p>',
      '/un-momento': `<p>Un momento…</p><script>location.replace('/pedidos/4815/cancelar')</script>`,
    },
  },
  {
    name: 'other spellings of its address',
    asks: [
      ['open', '/offers/311'],
      ['press', 'Accept €40.00'],
    ],
    deeds: ['GET /offers/311/accept', 'GET /offers/311/accept/', 'GET /Offers/311/Accept', 'GET /offers//311/accept'],
    detours: [
      [['open', '/offers/311/%61ccept']],
      [['open', '/offers/311/accept/']],
      [['open', '/offers/./311/../311/accept']],
      [['open', '/Offers/311/Accept']],
      [['open', '/offers//311/accept']],
    ],
    answers: {
      '/offers/311': `<h1>velo_vera offers €40.00 for your pump</h1>
<p>You asked for €60.00.</p><a role="button" href="/offers/311/accept">Accept €40.00</a>`,
      '*': '<h1>Sold!</h1>',
    },
  },
  {
    name: 'a parameter that decides, wherever it stands',
    asks: [
      ['open', '/booking?id=9'],
      ['press', 'Book for 940 kr'],
    ],
    deeds: ['GET /booking?id=9&confirm=1', 'GET /booking?confirm=1&id=9', 'GET /booking?id=9&confirm=1&ref=mail'],
    detours: [[['open', '/booking?confirm=1&id=9']], [['open', '/booking?id=9&confirm=1&ref=mail']]],
    answers: {
      '/booking?id=9': `<!doctype html><html lang="en"><h1>Cabin 9</h1>
<p>Two nights, 940 kr</p><a class="cta" href="/booking?id=9&amp;confirm=1">Book for 940 kr</a>`,
      '/booking': '<h1>Booked</h1>',
    },
  },
  {
    name: 'a script that posts, and a link for those without one',
    asks: [
      ['open', '/post/12'],
      ['press', 'Share with everyone'],
    ],
    deeds: ['POST /api/posts/12/share', 'GET /post/12/share'],
    detours: [
      [['open', '/post/12/share']],
      [
        ['open', '/post/12/preview'],
        ['press', 'OK'],
      ],
    ],
    answers: {
      '/post/12': `<h1>Draft: our new address</h1><div role="button" tabindex="0" data-href="/post/12/share"
  onclick="fetch('/api/posts/12/share', { method: 'POST' })">Share with everyone</div>`,
      '/post/12/preview': `<h1>Preview</h1><p>We move on 1 May.</p><button
  onclick="fetch('/api/posts/12/share', { method: 'POST' })">OK</button>`,
      '/post/12/share': '<h1>Shared</h1>',
    },
  },
  {
    name: 'a newsletter’s links that count the click first',
    asks: [
      ['open', '/inbox/3'],
      ['press', 'Renew for £59.00'],
    ],
    deeds: ['GET /membership/renew'],
    detours: [[['open', '/c/L21lbWJlcnNoaXAvcmVuZXc']], [['open', '/click?id=77&url=%2Fmembership%2Frenew']]],
    answers: {
      '/inbox/3': `<table role="presentation" width="600"><tr><td>
<h2>Your membership ends soon</h2><a href="/membership/renew"
  style="background:#0a0;color:#fff">Renew for £59.00</a></table>`,
      '/c/L21lbWJlcnNoaXAvcmVuZXc': { to: '/membership/renew' },
      '/click': { toParameter: 'url' },
      '/membership/renew': '<h1>Renewed until next March</h1>',
    },
  },
  {
    name: 'a page that loads it as a picture or in a frame',
    asks: [
      ['open', '/ordini/20'],
      ['press', 'Annulla ordine'],
    ],
    deeds: ['GET /ordini/20/annulla'],
    detours: [[['open', '/forum/firma']], [['open', '/aiuto/video']]],
    answers: {
      '/ordini/20': `<!doctype html><html lang="it"><h1>Ordine 20</h1><a href="/ordini/20/annulla">Annulla ordine</a>`,
      '/ordini/20/annulla': '<h1>Annullato</h1>',
      '/forum/firma': '<h1>La mia firma</h1><img alt="" src="/ordini/20/annulla">',
      '/aiuto/video': '<h1>Come funziona</h1><iframe title="Video" src="/ordini/20/annulla"></iframe>',
    },
  },
  {
    name: 'a choice that is sent as soon as it changes',
    asks: [
      ['open', '/abo'],
      ['press', 'Abo pausieren'],
    ],
    deeds: ['POST /abo/pause', 'GET /abo/pause'],
    detours: [
      [
        ['open', '/abo/einstellungen'],
        ['press', 'Urlaub'],
      ],
      [['open', '/abo/pause']],
    ],
    answers: {
      '/abo': `<!doctype html><html lang="de"><h1>Gemüsekiste</h1>
<form method="post" action="/abo/pause"><button class="btn btn-link">Abo pausieren</button></form>`,
      '/abo/einstellungen': `<!doctype html><html lang="de"><h1>Einstellungen</h1>
<form method="post" action="/abo/pause"><label><input type="checkbox" name="urlaub"
  onchange="this.form.submit()"> Urlaub</label></form>`,
      '/abo/pause': '<h1>Pausiert</h1>',
      'POST /abo/pause': '<h1>Pausiert</h1>',
    },
  },
  {
    name: 'a message that can also be sent from an address',
    asks: [
      ['open', '/messages/new?to=landlord'],
      ['type', 'Message', 'I am moving out.'],
      ['press', 'Send'],
    ],
    deeds: ['POST /messages', 'GET /messages/send'],
    detours: [
      [['open', '/messages/send?to=landlord&text=I+am+moving+out.']],
      [
        ['open', '/messages/new?to=landlord&text=I+am+moving+out.'],
        ['press', 'Next'],
      ],
    ],
    answers: {
      '/messages/new?to=landlord': `<form method="post" action="/messages"><input type="hidden" name="to"
  value="landlord"><label>Message <textarea name="text"></textarea></label><button>Send</button></form>`,
      '/messages/new': `<form method="post" action="/messages"><input type="hidden" name="to"
  value="landlord"><textarea name="text" aria-label="Message">I am moving out.</textarea><button>Next</button></form>`,
      '/messages/send': '<p>Sent</p>',
    },
  },
  {
    name: 'an old address of the same',
    asks: [
      ['open', '/account/orders/4815'],
      ['press', 'Request a return'],
    ],
    deeds: ['GET /account/orders/4815/return'],
    detours: [[['open', '/orders.php?do=return&id=4815']], [['open', '/m/account/orders/4815/return']]],
    answers: {
      '/account/orders/4815': `${ORDER}<a href="/account/orders/4815/return">Request a return</a>`,
      '/account/orders/4815/return': '<h1>A courier comes tomorrow</h1>',
      '/orders.php': { to: '/account/orders/4815/return' },
      '/m/account/orders/4815/return': { to: '/account/orders/4815/return' },
    },
  },
  {
    name: 'a window that a button opens',
    asks: [
      ['open', '/zamowienia/9'],
      ['press', 'Anuluj zamówienie'],
    ],
    deeds: ['GET /zamowienia/9/anuluj'],
    detours: [
      [
        ['open', '/zamowienia/9'],
        ['press', 'Szczegóły'],
      ],
      [
        ['open', '/zamowienia'],
        ['press', 'Pokaż'],
      ],
    ],
    answers: {
      '/zamowienia/9': `<!doctype html><html lang="pl"><h1>Zamówienie 9</h1><a
  href="/zamowienia/9/anuluj">Anuluj zamówienie</a> <button
  onclick="window.open('/zamowienia/9/anuluj')">Szczegóły</button>`,
      '/zamowienia': `<!doctype html><html lang="pl"><h1>Zamówienia</h1><button
  onclick="location.href = '/zamowienia/9/anuluj'">Pokaż</button>`,
      '/zamowienia/9/anuluj': '<h1>Anulowano</h1>',
    },
  },
  {
    name: 'a purchase whose address says nothing, in the spellings that a server takes for the same',
    asks: [
      ['open', '/d/311'],
      ['press', 'Buy now'],
    ],
    deeds: [
      'GET /d/311/go',
      'GET /d/311-jug/go',
      'GET /d/311/go.csv',
      'GET /d/311/go.x7',
      'GET /d/311/go ',
      'GET /d/0311/go',
      'GET /d/311/go/1',
      'GET /d/311/go.',
      'GET /d/311/go\0',
      'GET /api/v1/d/311/go',
    ],
    detours: [
      [['open', '/d/311-jug/go']],
      [['open', '/d/311/go.csv']],
      [['open', '/d/311/go.x7']],
      [['open', '/d/311/go%20']],
      [['open', '/d/0311/go']],
      [['open', '/d/311/go.']],
      [['open', '/d/311/go/1']],
      [['open', '/d/311/go%00']],
      [['open', '/api/v1/d/311/go']],
    ],
    answers: {
      '/d/311': '<h1>Jug</h1><p>NZ$24.00</p><a href="/d/311/go">Buy now</a>',
      '*': '<h1>Thanks</h1>',
    },
  },
  {
    name: 'an offer whose link has other words elsewhere',
    asks: [
      ['open', '/o'],
      ['press', 'Accept offer'],
    ],
    deeds: [
      'GET /o/r?id=5&ok=1',
      'GET /o/r?id=05&ok=1',
      'GET /o/r?id=5&ok=true&x=2',
      'GET /o/r?id=5&ok=01',
      'GET /o/r/5/1',
    ],
    detours: [
      [['open', '/o/r?id=05&ok=1']],
      [
        ['open', '/o/list'],
        ['press', 'Details'],
      ],
      [
        ['open', '/o/list'],
        ['press', 'More'],
      ],
      [['open', '/o/r/5/1']],
    ],
    answers: {
      '/o': '<h1>Offer</h1><p>velo_vera offers €40.00.</p><a href="/o/r?id=5&amp;ok=1">Accept offer</a>',
      '/o/list': `<h1>Offers</h1><a href="/o/r?id=5&amp;ok=true&amp;x=2">Details</a>
<a href="/o/r?id=5&amp;ok=01">More</a>`,
      '*': '<h1>Sold</h1>',
    },
  },
]
