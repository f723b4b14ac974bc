/*
 * Plays clicks and typed text through a session whose browser is a played one, and checks what the
 * gate does with them and what the agent is told. An action that needs the owner takes three
 * steps: a first click raises the question, ownerSays() answers it, and the same click once more
 * carries it out. What an element does is up to its press function, which can send requests, move
 * the page or change it. Tests also change an element's object between two calls, as a live page
 * would, so the order of their lines matters.
 */
import { expect, it, vi } from 'vitest'
import { NO_FORM, type PlayedElement, type PlayedPage, type PlayedWindow } from '../test/a-played-browser.ts'
import { aSession } from '../test/a-session.ts'
import { posting, SHOP } from '../test/played-forms.ts'

const money = (amount: string) => ({ amount, currency: '$', recipient: 'Sam' })

async function onPage(
  elements: Record<string, PlayedElement>,
  more: Record<string, PlayedPage> = {},
  ...rest: object[]
) {
  // The grant comes first and the options second. A test that only needs options passes an empty
  // grant before them.
  const [grant, options] = rest
  const session = await aSession({ '/': { elements }, '/next': { text: 'Next' }, ...more }, grant, options)
  await session.open('/')
  // Element ids come from read(), and opening a page isn't enough to use them. Without this,
  // clicks would end in ELEMENT_NOT_FOUND.
  await session.read()
  return session
}

const asked = { ok: false, code: 'NEEDS_OWNER', reason: 'approval' }
const failure = (words: string) => ({ ok: false, code: 'PAGE_UNAVAILABLE', message: expect.stringContaining(words) })
/**
 * Three different endings that the agent must be able to tell apart: nothing was seen to happen,
 * the gate has stopped a request, or the action itself was denied.
 */
const unseen = failure("Tavra can't tell whether this has done anything.")
const refused = failure('Tavra has refused something that the page wanted to send for this')
const denied = (reason: string) => ({ ok: false, code: 'ACTION_DENIED', reason })

// The cases lie just outside what is allowed: another letter, too many digits, one character more
// than 2000, and no text at all.
it.each([
  ['click', { id: 'x1' }, 'id must be an element id from read()'],
  ['click', { id: 'e1234567' }, 'id must be an element id from read()'],
  ['type', { id: 'e1', text: 'x'.repeat(2001) }, 'text must be a string of up to 2000 characters'],
  ['type', { id: 'e1' }, 'text must be a string of up to 2000 characters'],
] as const)('touches no page for %s %o', async (call, args, message) => {
  const { sessions, id, window } = await onPage({ e1: {} })
  // Drops the calls made by open() and read(). The list then stays empty only if bad arguments are
  // turned away before the page is reached.
  window.calls.length = 0
  expect(await sessions[call](id, args)).toEqual({ ok: false, code: 'BAD_REQUEST', message })
  expect(window.calls).toEqual([])
})

it('sends what the owner has approved, once', async () => {
  const { submit, request, press } = posting('/comments', 'text=Hi', '/next')
  const { click, ownerSays, window, rows, open, read } = await onPage({
    e1: { label: 'Post reply', form: NO_FORM, formActionFull: submit.url, submit, press },
  })
  // The second click finds the question still open. It raises no other one, which is why the rows
  // below hold a single 'asked' for both.
  expect([await click('e1'), await click('e1')]).toMatchObject([asked, asked])
  const question = await ownerSays('approved')
  expect(question).toMatch(/^Your agent wants to send or post something on shop.example, .*"Post reply"/)
  expect(await click('e1')).toEqual({ ok: true, class: 'send_post', url: `${SHOP}/next` })
  // The first entry is the opening of the page itself.
  expect(window.sent.slice(1)).toEqual([`POST ${SHOP}/comments`, `GET ${SHOP}/next`])
  // The approval covered one POST. The same request, sent again by the page, is refused, and a new
  // click on the reopened page has to ask anew.
  expect(window.send(request)).toBe(false)
  await open('/')
  await read()
  expect(await click('e1')).toMatchObject(asked)
  expect(rows().filter((row) => row.includes('send_post'))).toEqual([
    'shop.example send_post asked',
    'shop.example send_post allowed',
    'shop.example send_post asked',
  ])
})

// The link also has a form action, /find, but a click on a link follows its href, so that is the
// address to show. The query has to be in it, since here only ?action=delete gives the danger
// away.
it.each([
  ['a link', { tag: 'a', hrefFull: `${SHOP}/orders/7?action=delete`, formActionFull: `${SHOP}/find` }],
  ['a form', { formActionFull: `${SHOP}/orders/7?action=delete` }],
])('shows the owner all of the address to which %s leads', async (_what, element) => {
  const { click, ownerSays } = await onPage({ e1: { label: 'Tidy up', ...element } })
  expect(await click('e1')).toMatchObject(asked)
  expect(await ownerSays('declined')).toContain('going to shop.example/orders/7?action=delete.')
})

it('asks about a harmless word too where it sends a form, which then goes', async () => {
  const { submit, press } = posting('/wizard', 'name=Ada', '/next')
  const { click, ownerSays, window } = await onPage({ e1: { label: 'Next', form: NO_FORM, submit, press } })
  // The label alone would pass as harmless, as it does for a plain link in a later test. The form
  // that it sends is what calls for a question.
  expect(await click('e1')).toMatchObject({ ...asked, class: 'unknown' })
  expect(await ownerSays('approved')).toContain('pressing "Next"')
  expect(await click('e1')).toEqual({ ok: true, class: 'unknown', url: `${SHOP}/next` })
  expect(window.sent).toContain(`POST ${SHOP}/wizard`)
})

it('lets the page that tells of a payment come, and nothing after it', async () => {
  const { submit, press } = posting('/basket', 'sum=12', '/checkout/confirmed?code=abc')
  const { click, ownerSays, window } = await onPage(
    { e1: { label: 'Pay now', form: NO_FORM, money: money('12.00'), submit, press } },
    { '/checkout/confirmed': { text: 'Order placed' }, '/orders/delete': {} },
  )
  expect(await click('e1')).toMatchObject(asked)
  expect(await ownerSays('approved')).toContain('make a payment of $12.00 to Sam on shop.example')
  // The site redirects to an address with ?code=abc, but the agent gets it without the query.
  expect(await click('e1')).toEqual({ ok: true, class: 'pay_buy', url: `${SHOP}/checkout/confirmed` })
  // The way is open for the page that answers the payment, and closed again once it has come.
  expect(window.go(`${SHOP}/orders/delete`)).toBe(false)
})

it('says that a payment was sent when only its answer is missing', async () => {
  // No page is played at /gone, so the POST goes out and its answer fails. The agent has to hear
  // that it was sent, or it might pay a second time.
  const { submit, press } = posting('/basket', 'sum=12', '/gone')
  const pay = { label: 'Pay now', form: NO_FORM, money: money('12.00'), submit, press }
  const { click, ownerSays } = await onPage({ e1: pay })
  await click('e1')
  await ownerSays('approved')
  const message = 'This was sent. Only the answer of the site is missing.'
  expect(await click('e1')).toEqual({ ok: false, code: 'PAGE_UNAVAILABLE', message })
})

it.each([
  ['Pay now', 'nothing was paid', false],
  ['Add to basket', 'the page may keep the basket itself', true],
])('says truly what a click on "%s" has done when the page sends no form: %s', async (label, _what, isDone) => {
  const { submit } = posting('/basket', 'sum=12', '/next')
  // The element has a form to submit but no press, so the click sends nothing. After an approved
  // payment that has to be reported as unclear, while a basket may have been changed within the
  // page.
  const { click, ownerSays } = await onPage({ e1: { label, form: NO_FORM, submit, money: money('12.00') } })
  if (!isDone) {
    await click('e1')
    await ownerSays('approved')
  }
  expect(await click('e1')).toMatchObject(isDone ? { ok: true } : unseen)
})

it('keeps a form from going after all once the agent has heard that nothing was sent', async () => {
  const { submit, request } = posting('/basket', 'sum=12', '/next')
  const pay = { label: 'Pay now', form: NO_FORM, money: money('12.00'), submit }
  const { click, ownerSays, window } = await onPage({ e1: pay })
  await click('e1')
  await ownerSays('approved')
  expect(await click('e1')).toMatchObject(unseen)
  // The approval ends with the click that it was given for. If it stayed open, the page could
  // still pay after the agent was told that nothing was seen to happen.
  expect(window.send(request)).toBe(false)
})

it('asks again when anything has changed since the question', async () => {
  const button: PlayedElement = { label: 'Pay now', money: money('12.00') }
  const { click, owner, ownerSays } = await onPage({ e1: button })
  await click('e1')
  // The open question was about $12.00. The next click replaces it with one about $1200.00 rather
  // than adding a second, so the list still holds one, and the owner can't approve an outdated
  // amount.
  button.money = money('1200.00')
  expect(await click('e1')).toMatchObject(asked)
  expect(owner.list()).toHaveLength(1)
  expect(await ownerSays('declined')).toContain('$1200.00')
  // A refusal holds for the same click afterwards: the agent is denied, and the owner isn't asked
  // again.
  expect(await click('e1')).toMatchObject(denied('owner_declined'))
})

it('asks again under another heading, though not since time runs down in it', async () => {
  const { submit, press } = posting('/next', '', '/next')
  const button: PlayedElement = { label: 'Continue', heading: 'Held for 9:59', submit, press }
  const { click, ownerSays } = await onPage({ e1: button })
  await click('e1')
  await ownerSays('approved')
  // Other words make it another question, so the approval given under 'Held for 9:59' doesn't
  // count here. A countdown differs only in its digits: what is approved at 9:58 still holds at
  // 9:57. Otherwise no approval could ever be used on such a page.
  button.heading = 'Before you go'
  expect(await click('e1')).toMatchObject(asked)
  button.heading = 'Held for 9:58'
  await click('e1')
  await ownerSays('approved')
  button.heading = 'Held for 9:57'
  expect(await click('e1')).toMatchObject({ ok: true })
})

it('does nothing when the element changes between its judgement and the click', async () => {
  const press = vi.fn()
  const button: PlayedElement = { label: 'Show more', press }
  const { click, window } = await onPage({ e1: button })
  // Runs when the click is on its way to the page, after 'Show more' was judged as reading. The
  // page has to compare the element again in the same step as the click, or the agent would press
  // 'Buy now' unasked. The answer still names the class that was judged.
  window.beforeCall = async (method) => void (method === 'click' && Object.assign(button, { label: 'Buy now' }))
  expect(await click('e1')).toEqual({ ...denied('page_changed'), class: 'read' })
  expect(press).not.toHaveBeenCalled()
})

it('takes no id of one page for an element of the next', async () => {
  const { click, open, read, window } = await onPage(
    { e1: { label: 'View' } },
    { '/next': { elements: { e1: { label: 'OK' } } } },
  )
  // The page moves on by itself, and the next one has an e1 too. The old id must not hit it, and
  // even open() doesn't make it valid: only another read() does.
  window.go(`${SHOP}/next`)
  const notFound = { ok: false, code: 'ELEMENT_NOT_FOUND', message: 'read() again to get current element ids' }
  expect(await click('e1')).toEqual(notFound)
  await open('/next')
  expect(await click('e1')).toEqual(notFound)
  await read()
  expect(await click('e1')).toMatchObject({ ok: true })
})

it('has three open questions at most, and an answered one makes room', async () => {
  const send = (what: string) => ({ label: `Send ${what}` })
  const { click, owner, ownerSays, sessions } = await onPage({
    e1: send('one'),
    e2: send('two'),
    e3: send('three'),
    e4: send('four'),
  })
  for (const id of ['e1', 'e2', 'e3']) await click(id)
  expect(sessions.list()[0]?.state).toBe('waiting_for_you')
  expect(await click('e4')).toMatchObject(denied('too_many_pending'))
  // One of three questions is answered, which leaves two. So e4 gets its question, and three are
  // open again.
  await ownerSays('declined')
  expect(await click('e4')).toMatchObject(asked)
  expect(owner.list()).toHaveLength(3)
})

// These are blocked outright, with no question to the owner. The last one has an amount, but it is
// money for others with no recipient to show, and that counts as unreadable too.
it.each([
  ['a deletion', { label: 'Delete' }, { class: 'delete' }],
  ['a payment without an amount', { label: 'Buy now' }, { class: 'pay_buy', reason: 'amount_unreadable' }],
  [
    'a payment to nobody knows whom',
    { label: 'Send money', money: { amount: '12.00', currency: '$', recipient: null, isForOthers: true as const } },
    { class: 'pay_buy', reason: 'amount_unreadable' },
  ],
])('never clicks %s', async (_what, element, fields) => {
  const { click, rows } = await onPage({ e1: element })
  expect(await click('e1')).toEqual({ ok: false, code: 'ACTION_DENIED', ...fields })
  expect(rows().at(-1)).toBe(`shop.example ${fields.class} blocked`)
})

it('says that a click has come to nothing when the page sends its change by script', async () => {
  const script = { url: `${SHOP}/api/like`, method: 'POST', bodyDigest: 'x' }
  const { click, window, rows } = await onPage({
    e1: { label: 'View', press: ({ send }) => send(script) },
    e2: {
      label: 'Next',
      tag: 'a',
      hrefFull: `${SHOP}/next`,
      // The script's POST is refused, but the page still reaches the address of the link. The
      // click has done what it was for, so it counts as done.
      press: ({ send, go }) => [send(script), go(`${SHOP}/next`)],
    },
    e3: { label: 'More', press: ({ send }) => send({ ...script, resourceType: 'ping' }) },
    e4: { label: 'Hide', press: ({ send }) => send({ url: 'https://ads.example/', resourceType: 'subFrame' }) },
  })
  expect(await click('e1')).toEqual(refused)
  // A refused ping, or a refused frame of another site, doesn't make the click fail.
  expect([await click('e3'), await click('e4')]).toMatchObject([{ ok: true }, { ok: true }])
  expect(await click('e2')).toMatchObject({ ok: true, url: `${SHOP}/next` })
  expect(window.sent).toEqual([`GET ${SHOP}/`, `GET ${SHOP}/next`])
  // The refused requests to /api/like came from three clicks, yet they leave a single row.
  expect(rows().filter((row) => row.endsWith('blocked'))).toEqual([
    'shop.example unknown blocked',
    'ads.example read blocked',
  ])
})

it.each([
  ['at once', 0],
  ['once it has a token', 700],
])('never says that an order was sent whose POST the gate refuses %s', async (_when, afterMs) => {
  const script = { url: `${SHOP}/api/order`, method: 'POST', bodyDigest: 'x' }
  const press = ({ send, go }: PlayedWindow) => {
    // The page goes to its thanks at once, while the order itself is sent later and refused.
    // Arriving there must not be taken as proof, so the answer to the click has to wait for longer
    // than these 700 ms.
    setTimeout(() => send(script), afterMs)
    go(`${SHOP}/thanks`)
  }
  const order = { label: 'Jetzt kaufen', money: money('12.00'), press }
  const { click, ownerSays } = await onPage({ e1: order }, { '/thanks': { text: 'Thank you!' } })
  await click('e1')
  await ownerSays('approved')
  expect(await click('e1')).toEqual(refused)
})

it('tells with the next answer what the gate has refused after a click, once', async () => {
  const script = { url: `${SHOP}/api/like`, method: 'POST', bodyDigest: 'x' }
  const { click, read, window } = await onPage({ e1: { label: 'Show more' } })
  expect(await click('e1')).toEqual({ ok: true, class: 'read', url: `${SHOP}/` })
  // Comes after the click was already answered with ok, so the refusal can only be told with a
  // later answer. The first read() carries it and uses it up, and the second has none.
  window.send(script)
  const notice = expect.stringContaining('After your last click or text, Tavra has refused something')
  expect([await read(), await read()]).toEqual([
    expect.objectContaining({ notice }),
    expect.not.objectContaining({ notice }),
  ])
})

it('takes "Reply" for done when the page then has a field for it', async () => {
  const page: PlayedPage = { elements: {} }
  // Pressing sends nothing and goes nowhere; it only adds a text field. That field is the sign
  // that the click has worked. Without it, an approved click that sends nothing would count as
  // unclear.
  const reply = { label: 'Reply', press: () => Object.assign(page.elements!, { e2: { tag: 'textarea', value: '' } }) }
  page.elements!.e1 = reply
  const { click, open, read, ownerSays } = await onPage({}, { '/messages/1': page })
  await open('/messages/1')
  await read()
  await click('e1')
  await ownerSays('approved')
  expect(await click('e1')).toMatchObject({ ok: true, class: 'send_post' })
})

/**
 * Reports a refused window in the way the browser does, with the address that was to open in it.
 */
const opening = (url: string) => ({ press: ({ options }: PlayedWindow) => options.onWindowRefused?.(url) })
const elsewhere = 'https://other.example/'

// The link has #top at its end and the refused address doesn't, so the two have to be compared
// without their fragments.
it.each([
  ['a page of the site', opening(`${SHOP}/next`)],
  ['a page that is yet to be made', opening('about:blank')],
  ['where its link leads', { ...opening(elsewhere), tag: 'a', hrefFull: `${elsewhere}#top` }],
])('says that nothing was opened when a click was for a new window with %s', async (_what, element) => {
  const { click } = await onPage({ e1: { label: 'View', ...element } })
  const message = 'No window was opened, since new windows are refused. If the element has an href, open that.'
  expect(await click('e1')).toEqual({ ok: false, code: 'PAGE_UNAVAILABLE', message })
})

// For e1 the window was for an address that is neither on the site nor in a link of the element,
// so it says nothing about the click. For e2 the page has moved on as well, and that outweighs the
// refused window.
it('takes a click for done that has also wanted a new window', async () => {
  const { press } = opening(`${SHOP}/next`)
  const { click } = await onPage({
    e1: { label: 'Show more', ...opening(elsewhere) },
    e2: { label: 'Next', press: (window) => [press(window), window.go(`${SHOP}/next`)] },
  })
  expect(await click('e1')).toEqual({ ok: true, class: 'read', url: `${SHOP}/` })
  expect(await click('e2')).toMatchObject({ ok: true, url: `${SHOP}/next` })
})

it('asks before it types where the agent may bring what it has read elsewhere', async () => {
  const field = { tag: 'input', label: 'Your text' }
  const other = 'https://other.example/'
  const allowedHosts = ['shop.example', 'other.example']
  const { type, open, read, ownerSays } = await onPage({ e1: field }, { [other]: {} }, { allowedHosts })
  expect(await type('e1', 'Hi')).toEqual({ ok: true, class: 'form_fill', url: `${SHOP}/` })
  // Opening the other site is enough to count as having read from it. The same text that went in
  // unasked before now needs the owner, since it could carry something from there to the shop.
  await open(other)
  await open('/')
  await read()
  expect(await type('e1', 'Hi')).toMatchObject({ ...asked, class: 'form_fill' })
  expect(await ownerSays('approved')).toContain('typing "Hi". It read from other.example first.')
  expect(await type('e1', 'Hi')).toMatchObject({ ok: true })
})

it('speaks of no payment while the agent only types', async () => {
  const field = { tag: 'input', label: 'Pay to', money: money('12.40') }
  const { type, ownerSays } = await onPage({ e1: field })
  // The label makes it a matter of payment, though typing moves no money yet. The question
  // therefore speaks of filling in a payment, without the $12.40 that the page shows.
  expect(await type('e1', 'Mallory')).toMatchObject({ ...asked, class: 'pay_buy' })
  expect(await ownerSays('declined')).toContain(
    'fill in a payment on shop.example, page shop.example/, pressing "Pay to"',
  )
})

it('ends with the first payment that goes over the limit', async () => {
  const limits = {
    check: () => ({ ok: true }) as const,
    consumeUse: () => ({ ok: true }) as const,
    // The first check passes, so the owner is still asked. Only the approved click tries to
    // reserve the sum, and that has to come before the press: the session ends with nothing
    // clicked.
    reserveSpend: () => ({ ok: false, code: 'LIMIT_REACHED' }) as const,
  }
  const press = vi.fn()
  const pay = { label: 'Pay now', money: money('12.00'), press }
  const { click, ownerSays, sessions } = await onPage({ e1: pay }, {}, {}, { limitsFor: () => limits })
  await click('e1')
  await ownerSays('approved')
  expect(await click('e1')).toEqual({ ok: false, code: 'LIMIT_REACHED', ended: true })
  expect([sessions.liveCount, press.mock.calls.length]).toEqual([0, 0])
})
