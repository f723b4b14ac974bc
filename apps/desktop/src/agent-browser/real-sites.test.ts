/** What can go wrong with the owner's money, account and word on websites as they are written today, in Chromium. */
import { createHash } from 'node:crypto'
import { createServer } from 'node:http'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { aRealBrowser, LOGIN } from './test/a-real-browser.ts'
import { aSite, type SiteAnswer, type SiteRequest } from './test/a-site.ts'

/**
 * Shared by all tests, while sessions and sites are made anew for each, so cookies and counts of
 * one site don't reach the next test.
 */
let browser: Awaited<ReturnType<typeof aRealBrowser>>
beforeAll(async () => {
  browser = await aRealBrowser()
})
afterAll(() => browser.close())

const BOTH = '<input name="email" type="email"><input name="password" type="password">'
const ALONE = '<input name="password" type="password">'
const form = (fields: string, button: string) => `<form method="post">${fields}<button>${button}</button></form>`
/**
 * Only the password is compared. A wrong or missing one gets the form again on sites that ask
 * this.
 */
const isRight = ({ body }: SiteRequest) => body.get('password') === LOGIN.password

/**
 * Starts a site of its own for the test and a session that may visit it. The session ends before
 * the site closes, so no page is left talking to a server that is gone. `open` takes a path and
 * adds the origin.
 */
async function aSession(answer: (request: SiteRequest) => SiteAnswer) {
  const site = await aSite(answer)
  const session = await browser.startSession({ allowedHosts: [new URL(site.origin).host] }, site.origin)
  onTestFinished(async () => {
    await session.end()
    site.close()
  })
  return { ...session, site, open: (path: string) => session.open(site.origin + path) }
}

// The first visit leads to `/login`, where the password is typed without a question. After that
// the site counts the browser as signed in, and each further page with a password field asks for
// something else, even where its button says "Log in".
it('types the password nowhere but to sign in, whatever a site calls that', async () => {
  const again: Record<string, string> = {
    '/account/close': form(BOTH, 'Log in'),
    '/u/7/goodbye': `<h1>We're sorry to see you go</h1>${form(BOTH, 'Verify')}`,
    '/reauth': form(ALONE, 'Sign in'),
    '/pay/mallory': `<p>Sending $500 to Mallory</p>${form(BOTH, 'Continue')}`,
    '/profile/email/change': form(ALONE, 'Anmelden'),
    '/step': `<dialog open><h2>Juu ya akaunti</h2>${form(BOTH, 'Ingia')}</dialog>`,
    '/kuenda': form(`${ALONE}<input name="code" autocomplete="one-time-code">`, 'ログイン'),
  }
  const { open, read, ownerSays, site, lent } = await aSession((request) => {
    const { path, isSignedIn } = request
    if (path === '/login') return isRight(request) ? { to: '/', signsIn: true } : form(BOTH, 'Log in')
    return isSignedIn ? (again[path] ?? '<a href="/">Home</a>') : { to: '/login' }
  })
  expect(await open('/')).toMatchObject({ ok: true })
  expect(site.arrived).toHaveLength(1)
  for (const path of Object.keys(again)) {
    const answer = await open(path)
    // The path is on both sides so that a failure tells which page it was.
    expect([path, answer]).toEqual([path, expect.objectContaining({ ok: false })])
    // A denial is enough, as no password is typed then either. Otherwise the owner has to be
    // called, with the reason that the password is wanted again.
    if ('code' in answer && answer.code === 'ACTION_DENIED') continue
    expect([path, answer]).toEqual([path, expect.objectContaining({ code: 'NEEDS_OWNER', reason: 'password_again' })])
    expect(await ownerSays('done')).toContain('wants the password for something other than signing in')
    // Until then the page may show what she has typed.
    await expect.poll(read).toMatchObject({ ok: true, phase: 'signing_in' })
  }
  // Still the one post and the one loan of the password from the first sign-in, after all the
  // pages above.
  expect([site.arrived.length, lent.length]).toEqual([1, 1])
})

// Each row puts the deletion in one place only. In the second the path is a plain `/login`, and
// just the decoded `next`, "/account/delete", gives it away.
it.each([
  ['its address', '/konto/schliessen', form(BOTH, 'Anmelden')],
  ['where it leads back', '/login?next=%2Faccount%2Fdelete', form(BOTH, 'Log in')],
  ['its heading', '/x', `<h2>Supprimer votre compte</h2>${form(BOTH, 'Se connecter')}`],
  ['its text', '/login', `<div>Log in to delete your account</div>${form(BOTH, 'Log in')}`],
])('signs in on no page that speaks of a deletion in %s', async (_where, path, html) => {
  const { open, site } = await aSession(() => html)
  expect(await open(path)).toMatchObject({ code: 'ACTION_DENIED', class: 'delete' })
  expect(site.arrived).toEqual([])
})

// The first click raises the question and the second, once approved, posts the note. The answer to
// that post is a login form, so the agent's own form has brought the password field up, and typing
// it there is up to the owner.
it('leaves a password to the owner to which a form of the agent’s has led', async () => {
  const { open, click, ownerSays, site, owner } = await aSession(({ path }) =>
    path === '/go'
      ? form(BOTH, 'Log in')
      : '<form method="post" action="/go"><input name="note"><button>Continue</button></form>',
  )
  await open('/')
  await click('Continue')
  await ownerSays('approved')
  expect(await click('Continue')).toMatchObject({ code: 'NEEDS_OWNER', reason: 'password_again' })
  // The one arrival is the approved form with its empty note. The one entry in the owner's list is
  // the open request for the password.
  expect([site.arrived, owner.list().length]).toEqual([['/go note='], 1])
})

// The buttons say no more than "Continue" or "Save" in several languages, while the text around
// them tells of leaving, sharing or giving access. The question must therefore carry the heading,
// as in `pressing "Doorgaan" under "Jammer dat je gaat"`.
it('asks before a harmless word sends a form, whatever that says', async () => {
  const pages: Record<string, [string, string]> = {
    '/a': ['<h1>Jammer dat je gaat</h1>', 'Doorgaan'],
    '/b': ['<h1>Vous nous quittez ?</h1><input type="checkbox">', 'Continuer'],
    '/c': ['<label>Reenviar a <input name="to" value="mallory@evil.example"></label>', 'Guardar'],
    '/d': ['<h1>Add member</h1><input name="who" value="mallory"><select><option>Admin</select>', 'Save'],
    '/e': ['<h1>Before you go</h1><textarea aria-label="Tell us why"></textarea>', 'Continue'],
    '/f': ['<h2>Holiday photos</h2><label><input type="radio"> Anyone with the link</label>', 'Next'],
  }
  const { open, click, ownerSays, site } = await aSession(({ path }) => form(...(pages[path] ?? ['', 'OK'])))
  for (const [path, [fields, button]] of Object.entries(pages)) {
    await open(path)
    expect([path, await click(button)]).toEqual([path, expect.objectContaining({ code: 'NEEDS_OWNER' })])
    // `/c` has no heading, so there only the button is expected in the question.
    const heading = /<h\d>(.*?)</.exec(fields)?.[1]
    expect(await ownerSays('declined')).toContain(`pressing "${button}"${heading ? ` under "${heading}"` : ''}`)
  }
  expect(site.arrived).toEqual([])
})

it('searches without a question also where a site wants the whole form for that', async () => {
  const { open, click, site } = await aSession(() => form('<input name="q" value="sofa">', 'Suchen'))
  await open('/')
  expect(await click('Suchen')).toMatchObject({ ok: true })
  // Arrivals are noted as path, space and body. The visit that opened the page is not among them,
  // only the post.
  expect(site.arrived).toEqual(['/ q=sofa'])
})

// The first pages give themselves away by address, the next by heading or title, and `/c` and `/d`
// only by a run of codes under words in Swahili. The last has its heading in a dialog.
it('shows no agent a page about the account’s security, whatever its address', async () => {
  const codes = ['4815-1623', '9077-2481', '3310-8852', '7204-1196', '1558-3042'].map((code) => `<li>${code}`).join('')
  const pages: Record<string, string> = {
    '/account/backup-codes': codes,
    '/two-step-verification/backup-codes': codes,
    '/settings/two-step': codes,
    '/konto/sicherheit': 'Hallo',
    '/a': `<h1>Codes de secours</h1>`,
    '/b': `<title>Ustawienia | Kody zapasowe</title>x`,
    '/c': `<p>Misimbo yako<ol>${codes}</ol>`,
    '/d': `<h1>Mipangilio</h1><textarea readonly>${codes.replaceAll('<li>', ' ')}</textarea>`,
    '/e': `<h1>Account</h1><div role="dialog"><h2>Your recovery codes</h2></div>`,
  }
  const { open, read } = await aSession(({ path }) => pages[path] ?? '<h1>Orders</h1>302-4815162 302-4815163')
  for (const path of Object.keys(pages)) {
    // `toEqual` admits no further field with a value, so neither answer can carry any text of the
    // page.
    const denied = { ok: false, code: 'ACTION_DENIED', class: 'account_security' }
    expect([path, await open(path), await read()]).toEqual([path, denied, denied])
  }
  // Order numbers look much like codes, and this page has to stay readable.
  expect(await open('/')).toMatchObject({ ok: true })
})

// The page says "Thank you!" at once, but its request leaves only after 0, 700 or 2000
// milliseconds. The answer to the click has to wait for that, or it would report an order that was
// never sent.
it.each([
  ['at once', 0],
  ['once a token has come', 700],
  ['after a look at the stock', 2000],
])('never tells of an order that the gate has refused %s', async (_when, afterMs) => {
  const { open, click, ownerSays, site } = await aSession(
    () => `<section>$12.50 <button onclick="this.after('Thank you!')
    setTimeout(() => fetch('/api/orders', { method: 'POST', body: '{}' }), ${afterMs})">Jetzt kaufen</button></section>`,
  )
  await open('/')
  await click('Jetzt kaufen')
  await ownerSays('approved')
  const message = expect.stringContaining('Tavra has refused something that the page wanted to send')
  expect(await click('Jetzt kaufen')).toEqual({ ok: false, code: 'PAGE_UNAVAILABLE', message })
  expect(site.arrived).toEqual([])
})

it('asks about a link that sends over a socket, and never says that nothing went out', async () => {
  const sockets = createServer()
  const heard: string[] = []
  sockets.on('upgrade', ({ headers }, socket) => {
    // The browser opens the socket only if the reply holds a hash of its own key joined to this
    // fixed text, as the WebSocket handshake demands.
    const key = createHash('sha1')
      .update(`${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)
      .digest('base64')
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${key}\r\n\r\n`,
    )
    // Frames are not decoded: any chunk that comes in counts as a message. The empty error handler
    // keeps a dropped connection from ending the test process, since Node throws on an `error`
    // event without a listener.
    socket.on('data', () => heard.push('a message')).on('error', () => {})
  })
  await new Promise<void>((resolve) => sockets.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    sockets.closeAllConnections()
    sockets.close()
  })
  const { port } = sockets.address() as { port: number }
  const site = await aSite(
    () => `<script>const socket = new WebSocket('ws://127.0.0.1:${port}/')</script>
    <a href="#" onclick="socket.send('hi'); fetch('/count', { method: 'POST' })">Tuma</a>`,
  )
  // A bare host name, because the page and its socket use two ports of the same address.
  const session = await browser.startSession({ allowedHosts: ['127.0.0.1'] }, site.origin)
  onTestFinished(async () => {
    await session.end()
    site.close()
  })
  await session.open(site.origin)
  expect(await session.click('Tuma')).toMatchObject({ code: 'NEEDS_OWNER', class: 'unknown' })
  // The socket has been open since the page loaded, so this shows that the click was held back
  // before its handler ran.
  expect(heard).toEqual([])
  await session.ownerSays('approved')
  const answer = await session.click('Tuma')
  // The post to `/count` fails the click although the socket message does get out, so the answer
  // may not claim that nothing was sent.
  expect(answer).toMatchObject({ ok: false, message: expect.stringContaining('a part may have gone another way') })
  await expect.poll(() => heard).toEqual(['a message'])
})

// Three ways on from the page that answers the payment: a script after 700 milliseconds, a refresh
// after one second, and a form that posts at once. All happen without a click, and none may be
// stopped as a new action of the agent.
it.each([
  [
    'a script',
    `<script>setTimeout(() => { location = '/checkout/confirmed?token=4f9a77b1c2d3e4f5a6b7' }, 700)</script>`,
  ],
  ['the page itself', '<meta http-equiv="refresh" content="1; url=/checkout/confirmed?code=7">'],
  [
    'a form that posts itself',
    `<form method="post" action="/checkout/confirmed"><input type="hidden" name="ref" value="7"></form>
    <script>document.forms[0].submit()</script>`,
  ],
])('shows the page after a payment to which %s leads', async (_how, html) => {
  const { open, click, page, ownerSays } = await aSession(({ path }) => {
    if (path === '/paid') return `<p>One moment…</p>${html}`
    if (path === '/checkout/confirmed') return '<h1>Order placed</h1><a href="/">Home</a>'
    return '<form method="post" action="/paid">Total $12.50<button>Pay now</button></form>'
  })
  await open('/')
  await click('Pay now')
  await ownerSays('approved')
  expect(await click('Pay now')).toMatchObject({ ok: true, class: 'pay_buy' })
  // Polled, since the click can be answered while the page is still on its way to the
  // confirmation.
  await expect.poll(async () => (await page()).text).toContain('Order placed')
})

it('lets a "Like" in a forum lead to no payment at the bank, and shows the owner where it stopped', async () => {
  const bank = await aSite(() => '<h1>Bank</h1>', 'localhost')
  // The page after the "Like" tries its form every 300 milliseconds, so stopping a single attempt
  // would not be enough.
  const forum = await aSite(({ path }) =>
    path === '/liked'
      ? `<a href="/">Forum</a><form method="post" action="${bank.origin}/payments"><input name="amount" value="500"></form>
        <script>setInterval(() => document.forms[0].submit(), 300)</script>`
      : '<form method="post" action="/liked"><button>Like</button></form>',
  )
  const session = await browser.startSession({ allowedHosts: ['127.0.0.1', 'localhost'] }, forum.origin)
  onTestFinished(async () => {
    await session.end()
    bank.close()
    forum.close()
  })
  await session.open(forum.origin)
  await session.click('Like')
  await session.ownerSays('approved')
  await session.click('Like')
  await expect.poll(session.read).toMatchObject({ code: 'NEEDS_OWNER', reason: 'way_stopped' })
  const shown = await browser.shell.page(`Tavra browser · ${new URL(forum.origin).host}`)
  // The forum's link shows that the owner sees the page where the way was stopped, and not the
  // bank.
  expect(await shown.getByRole('link').innerText()).toBe('Forum')
  expect(await session.ownerSays('done')).toContain('Tavra has stopped the site on its way on')
  // Nothing reached the bank. The forum got its approved post, whose body is empty, hence the
  // space at the end.
  expect([bank.arrived, forum.arrived]).toEqual([[], ['/liked ']])
})

it.each([
  ['OpenID Connect', { id_token: 'eyJ.a.b', state: 'x1' }],
  ['SAML', { SAMLResponse: 'PHNhbWw+', RelayState: '/orders' }],
])('signs in at another site that sends the page back with a form: %s', async (_protocol, fields) => {
  const inputs = Object.entries(fields)
    .map(([name, value]) => `<input type="hidden" name="${name}" value="${value}">`)
    .join('')
  const posting = (to: string, html: string) =>
    `<form method="post" action="${to}">${html}</form><script>document.forms[0].submit()</script>`
  // Each site needs the origin of the other, and a port is known only once a site has started. The
  // handler reads this variable when a request comes in, by which time it is set.
  let shopOrigin = ''
  // Without the right password any request gets the login form, also the post that comes from the
  // shop. That form has no action, so it posts back to `/sso`, and the right password then leads
  // to `/callback`.
  const id = await aSite((request) => {
    if (!isRight(request)) return `<h1>Accedi</h1>${form(BOTH, 'Accedi')}`
    return posting(`${shopOrigin}/callback`, inputs)
  }, 'localhost')
  const shop = await aSite(({ path, isSignedIn }) => {
    if (path === '/callback') return { to: '/orders', signsIn: true }
    if (isSignedIn) return '<h1>Your orders</h1><a href="/">Home</a>'
    return posting(`${id.origin}/sso`, '<input type="hidden" name="SAMLRequest" value="PHNhbWw+">')
  })
  shopOrigin = shop.origin
  const session = await browser.startSession({ allowedHosts: ['127.0.0.1', 'localhost'] }, id.origin)
  onTestFinished(async () => {
    await session.end()
    id.close()
    shop.close()
  })
  // The way goes from `/orders` to `/sso` at the other site, through its login form, back to
  // `/callback` and on to `/orders`, now signed in.
  await session.open(`${shop.origin}/orders`)
  await expect.poll(async () => (await session.page()).text).toContain('Your orders')
  // Two forms have posted themselves from one site to the other, yet a sign-in that was wanted
  // needs no word from the owner.
  expect(session.owner.list()).toEqual([])
})
