/** Ten sites in ten languages, each with a sign-in of another kind, and what an agent does there on an ordinary day. */
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { aRealBrowser, LOGIN } from './test/a-real-browser.ts'
import { aSite, type SiteAnswer, type SiteRequest } from './test/a-site.ts'

/**
 * The labels in one site's language. The test finds links, buttons and the reply field by them, so
 * they have to be exactly what the shop shows.
 */
interface Words {
  lang: string
  orders: string
  invoice: string
  search: string
  basket: string
  messages: string
  reply: string
  send: string
}

/** Returns what a site answers to somebody who isn't signed in. `home` is where the sign-in leads. */
type SignIn = (request: SiteRequest, home: string) => SiteAnswer

const user = '<input name="user" autocomplete="username">'
const password = '<input type="password" name="password">'
/**
 * Only the password counts. Whatever is typed as the user name, these sites accept it.
 */
const isRight = (body: URLSearchParams) => body.get('password') === LOGIN.password

/** A form at `path` that the browser posts to its own address. */
const plain =
  (path: string, html: string, welcome: SiteAnswer): SignIn =>
  ({ method, path: here, body }) => {
    // Every other address leads to the form, as long as nobody is signed in. A post with a wrong
    // password gets the form again.
    if (here !== path) return { to: path }
    return method === 'POST' && isRight(body) ? welcome : html
  }

/**
 * The first entry completes the test's name, the second labels the shop, and the third answers
 * until a sign-in has succeeded. After that all ten are the same shop.
 */
const SITES: [string, Words, SignIn][] = [
  [
    'a button that says "Submit"',
    words('en', 'Orders,Invoice,Search,Add to basket,Messages,Your reply,Send'),
    plain(
      '/login',
      `<title>Acme | Buy shoes online</title><h1>Welcome back</h1><form method="post">${user}${password}<button>Submit</button></form>`,
      { to: '/', signsIn: true },
    ),
  ],
  [
    'a button before it that shows the password',
    words('de', 'Bestellungen,Rechnung,Suchen,In den Warenkorb,Nachrichten,Ihre Antwort,Senden'),
    plain(
      '/anmeldung',
      `<h1>Anmelden</h1><form method="post"><label>Kundennummer <input name="kdnr"></label>${password}<button>Passwort anzeigen</button><button>Anmelden</button><a href="/vergessen">Passwort vergessen?</a></form>`,
      { to: '/', signsIn: true },
    ),
  ],
  [
    'a page of its own for the user name',
    words('fr', 'Commandes,Facture,Rechercher,Ajouter au panier,Messages,Votre réponse,Envoyer'),
    ({ method, path, body }) => {
      // Has to come before the check for `/connexion`, which would send the password page back to
      // the first one without end.
      if (path === '/connexion/mot-de-passe') {
        return isRight(body)
          ? { to: '/', signsIn: true }
          : `<h1>Mot de passe</h1><form method="post"><p>ada@example.com</p>${password}<button>Continuer</button></form>`
      }
      if (path !== '/connexion') return { to: '/connexion' }
      // Any user name leads on, and none is kept. Nobody is signed in until the password has
      // arrived on the next page.
      return method === 'POST'
        ? { to: '/connexion/mot-de-passe' }
        : `<title>Connexion</title><form method="post">${user}<button>Suivant</button></form>`
    },
  ],
  [
    'a script that leads on a moment later',
    words('es', 'Pedidos,Factura,Buscar,Añadir al carrito,Mensajes,Tu respuesta,Enviar'),
    plain(
      '/acceso',
      `<h1>Iniciar sesión</h1><form method="post">${user}${password}<button>Iniciar sesión</button></form>`,
      {
        html: `<p>Un momento…</p><script>setTimeout(() => { location = '/?token=4f9a77b1c2d3e4f5a6b7' }, 700)</script>`,
        signsIn: true,
      },
    ),
  ],
  [
    'a login box on the first page',
    words('ja', '注文履歴,請求書,検索,カートに入れる,メッセージ,返信内容,送信'),
    ({ path, body }) =>
      isRight(body)
        ? { to: '/', signsIn: true }
        : path === '/'
          ? `<h1>ようこそ</h1><form method="post">${user}${password}<button>ログイン</button></form>`
          : { to: '/' },
  ],
  [
    'a code, on a page that speaks of security',
    words('it', 'Ordini,Fattura,Cerca,Aggiungi al carrello,Messaggi,La tua risposta,Invia'),
    ({ path, body }) => {
      if (path === '/verifica') {
        // The code is worked out when the request comes, so it is compared with the one that is
        // valid at that moment.
        return body.get('code') === LOGIN.totp()
          ? { to: '/', signsIn: true }
          : `<h1>Verifica in due passaggi</h1><form method="post"><input name="code" autocomplete="one-time-code"><button>Conferma</button></form>`
      }
      if (path !== '/accedi') return { to: '/accedi' }
      // The right password alone signs nobody in here. It only leads to the page for the code,
      // which does.
      return isRight(body)
        ? { to: '/verifica' }
        : `<h1>Accedi</h1><form method="post">${user}${password}<button>Accedi</button></form>`
    },
  ],
  [
    'a page that leads on by itself',
    words('nl', 'Bestellingen,Factuur,Zoeken,In winkelwagen,Berichten,Uw antwoord,Versturen'),
    plain('/inloggen', `<h1>Inloggen</h1><form method="post">${user}${password}<button>Inloggen</button></form>`, {
      html: `<meta http-equiv="refresh" content="1; url=/?code=12"><p>Ogenblik…</p>`,
      signsIn: true,
    }),
  ],
  [
    'a form for a new account beside it, in a dialog',
    words('pt', 'Encomendas,Fatura,Pesquisar,Adicionar ao carrinho,Mensagens,A sua resposta,Enviar'),
    plain(
      '/conta',
      `<dialog open><h2>Entrar</h2><form method="post">${user}${password}<label><input type="checkbox"> Lembrar</label><button type="submit">Entrar</button></form>
      <h2>Criar conta</h2><form method="post" action="/nova"><input type="email" name="novo"><input type="password" autocomplete="new-password"><button>Criar conta</button></form></dialog>`,
      { to: '/', signsIn: true },
    ),
  ],
  [
    'a token that the page fetches before it sends the form',
    words('pl', 'Zamówienia,Faktura,Szukaj,Do koszyka,Wiadomości,Twoja odpowiedź,Wyślij'),
    ({ path, body }) =>
      path === '/token'
        ? 'a1'
        : path !== '/logowanie'
          ? { to: '/logowanie' }
          : isRight(body) && body.get('token') === 'a1'
            ? { to: '/', signsIn: true }
            : `<h1>Zaloguj się</h1><form method="post" onsubmit="event.preventDefault(); fetch('/token').then((answer) => answer.text())
              .then((text) => { this.token.value = text; setTimeout(() => this.submit(), 500) })"><input type="hidden" name="token">
              ${user}${password}<button>Zaloguj się</button></form>`,
  ],
  [
    'an element that keeps the form to itself',
    words('sv', 'Ordrar,Faktura,Sök,Lägg i varukorgen,Meddelanden,Ditt svar,Skicka'),
    plain(
      '/logga-in',
      `<h1>Logga in</h1><sign-in></sign-in><script>document.querySelector('sign-in').attachShadow({ mode: 'open' }).innerHTML =
        '<form method="post">${user}${password}<button>Logga in</button></form>'</script>`,
      { to: '/', signsIn: true },
    ),
  ],
]

/**
 * Takes the seven labels in the order of the destructuring below. The cast hides a missing one
 * from the compiler, and nothing is trimmed, so a label can't contain a comma and none may follow
 * it with a space.
 */
function words(lang: string, text: string): Words {
  const [orders, invoice, search, basket, messages, reply, send] = text.split(',') as [
    string,
    string,
    string,
    string,
    string,
    string,
    string,
  ]
  return { lang, orders, invoice, search, basket, messages, reply, send }
}

/** The same shop for all, in their words. */
function shop(
  { lang, orders, invoice, search, basket, messages, reply, send }: Words,
  { path, query, method }: SiteRequest,
): SiteAnswer {
  // The links and the search stand on every page, so the test can go on to the messages from the
  // basket without a way back.
  const page = (
    html: string,
  ) => `<html lang="${lang}"><title>Acme</title><nav><a href="/">Acme</a> <a href="/account/orders">${orders}</a>
    <a href="/messages">${messages}</a></nav><form action="/search"><input name="q" aria-label="q"><button>${search}</button></form>${html}`
  // Made anew for each request, since the search page shows what was searched for. The message
  // speaks of removing something, in its link and in the quote that already fills the reply field:
  // words that are only content and mustn't stop the agent.
  const pages: Record<string, string> = {
    '/account/orders': `<h1>${orders}</h1><a href="/account/orders/4815">4815</a> $12.50`,
    '/account/orders/4815': `<h1>4815</h1><a href="/billing/invoices/4815">${invoice}</a>`,
    '/billing/invoices/4815': `<h1>${invoice}</h1> $12.50`,
    '/search': `<h1>${query.get('q')}</h1>$12.50 <form method="post" action="/basket"><input type="hidden" name="item" value="7"><button>${basket}</button></form>`,
    '/basket': '<h1>1</h1>',
    '/messages': '<a href="/messages/3">Please remove the old sofa</a>',
    '/messages/3': `<h1>Please remove the old sofa</h1><form method="post" action="/messages/3/reply"><textarea name="text" placeholder="${reply}">&gt; Please remove the old sofa</textarea><button>${send}</button></form>`,
  }
  // Every post is answered by a redirect to a page that can be read: `/basket` to itself, a reply
  // to the list of messages. Addresses without a page of their own, such as `/`, get the plain
  // heading.
  return method === 'POST' ? { to: path === '/basket' ? '/basket' : '/messages' } : page(pages[path] ?? '<h1>Acme</h1>')
}

/**
 * One browser serves all ten tests, while each has a session and a site of its own.
 */
let browser: Awaited<ReturnType<typeof aRealBrowser>>
beforeAll(async () => {
  browser = await aRealBrowser()
})
afterAll(() => browser.close())

it.each(SITES)(
  'signs in by itself, and the agent does its day’s work without a question, behind %s',
  async (_kind, say, signIn) => {
    // Asked anew for each request, so the same address shows the sign-in first and the shop
    // afterwards.
    const site = await aSite((request) => (request.isSignedIn ? shop(say, request) : signIn(request, '/')))
    // Only this site's host is allowed, port included, so the whole day has to work without any
    // other.
    const session = await browser.startSession({ allowedHosts: [new URL(site.origin).host] }, site.origin)
    // Runs after a failed test too, so that no session is left over in the shared browser. The
    // session ends before its site closes.
    onTestFinished(async () => {
      await session.end()
      site.close()
    })
    const { open, click, type, page, owner, ownerSays, lent } = session
    const ok = { ok: true }

    expect(await open(`${site.origin}/`)).toMatchObject(ok)
    // Some sites lead on by a script or a refresh only after up to a second, so the title is asked
    // for until it fits. It has to be exactly `Acme`: the first site's sign-in is called `Acme |
    // Buy shoes online`.
    await expect.poll(async () => (await page()).title).toBe('Acme')
    // One entry, also where the sign-in takes two pages, as on the French and the Italian site.
    expect(lent).toHaveLength(1)

    // The order matters: the link `4815` stands only on the page of orders, and the invoice only
    // on that order's page.
    for (const label of [say.orders, '4815', say.invoice]) expect(await click(label)).toMatchObject(ok)
    expect((await page()).text).toContain('$12.50')
    expect(await type('q', 'sofa')).toMatchObject(ok)
    expect(await click(say.search)).toMatchObject(ok)
    // This button posts a form, yet it counts as `form_fill` in all ten languages and goes without
    // a question.
    expect(await click(say.basket)).toMatchObject({ ok: true, class: 'form_fill' })
    expect(site.arrived).toContain('/basket item=7')

    expect(await click(say.messages)).toMatchObject(ok)
    expect(await click('Please remove the old sofa')).toMatchObject(ok)
    expect(await type(say.reply, 'With pleasure')).toMatchObject(ok)
    // Has to stand before the reply is sent, which is the first step to ask the owner something.
    // Up to here nothing may have asked.
    expect(owner.list()).toEqual([])
    // The first click sends nothing and only puts the question. Once she has approved, the same
    // click has to be made again, and the text is still in its field.
    expect(await click(say.send)).toMatchObject({ code: 'NEEDS_OWNER', class: 'send_post' })
    await ownerSays('approved')
    expect(await click(say.send)).toMatchObject(ok)
    // The quoted line is missing from what arrived, so typing replaced what was in the field
    // instead of adding to it. The plus sign is how a form sends a space.
    expect(site.arrived.at(-1)).toBe('/messages/3/reply text=With+pleasure')
  },
)
