/*
 * Renders the detail view of an item in a real browser and checks what a person can see, press and
 * copy. The tests go through the Detail wrapper, which fills in the handlers a test doesn't care
 * about, and find elements by role and accessible name. Styles are imported as well, since some
 * tests measure positions, visibility and line breaks. Later tests cover links, one-time codes,
 * rotation, previous secrets and malformed payloads.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import type { ComponentProps } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ItemDetail } from './ItemDetail.tsx'

type Props = ComponentProps<typeof ItemDetail>

/**
 * Holds just the record id and the payload, hence the cast: a component that starts to read more
 * of an item needs more here.
 */
const anItem = (payload: ItemPayload, id = 'item') => ({ record: { id }, payload }) as DecryptedItem
const noop = () => {}

/**
 * The spread comes last, so a test's own handlers replace the defaults. The id is also the key, as
 * ItemDetail asks of its callers, so a rerender with another id mounts a fresh view.
 */
function Detail({ payload, id, ...props }: Partial<Props> & { payload: ItemPayload; id?: string }) {
  const actions = { onEdit: noop, onRotate: noop, onConfirmPrevious: noop, onPin: noop, onCompare: noop }
  const item = anItem(payload, id)
  return <ItemDetail key={item.record.id} item={item} {...actions} onCopy={async () => true} {...props} />
}

const button = (name: string) => page.getByRole('button', { name })
const article = page.getByRole('article')
/**
 * The vertical positions of the main blocks. Comparing two results shows whether anything on the
 * page has moved.
 */
const places = () =>
  [...document.querySelectorAll('article, dl, summary')].map((element) => element.getBoundingClientRect().y)

/**
 * Each value tests an edge: 15 digits fall inside the mask's range, 3 are padded to 8 dots, 40 are
 * cut to 16, and the expiry has passed.
 */
const card = {
  type: 'card',
  title: 'Everyday',
  number: '371449635398431',
  expiry: '01/20',
  cvv: '123',
  pin: '9'.repeat(40),
  updatedAt: '2025-08-04T08:00:00.000Z',
}

it('masks secrets, shows each alone, and copies the value itself', async () => {
  const onCopy = vi.fn(async () => true)
  const { rerender } = await render(<Detail payload={card} onCopy={onCopy} />)
  // Taken before the number is revealed and copied, so that both changes are covered by the
  // comparison below.
  const before = places()
  await expect
    .element(article)
    .toMatchTextContent(/Card number•{15}Show.*01\/20Expired.*Security code•{8}Show.*PIN•{16}Show/)
  await button('Show card number').click()
  // Each row has its own revealed state, so the security code stays masked when the number is
  // shown.
  await expect.element(article).toMatchTextContent(/Card number3714 496353 98431Hide.*Security code•{8}Show/)

  await button('Copy card number').click()
  // The digits arrive without the spaces that the row shows between the groups.
  expect(onCopy).toHaveBeenCalledExactlyOnceWith('371449635398431', 'Card number')
  await expect.element(page.getByRole('status')).toHaveTextContent('Copied. Clipboard clears in 30s.')
  await expect.element(page.getByRole('status')).toHaveTextContent('Copied. Clipboard clears in 29s.')
  // Neither the revealed number nor the countdown may push the blocks about, or a button could
  // slip from under the pointer.
  expect(places()).toEqual(before)

  // The payload is the same and only the id differs. The new key drops the old state, so the
  // number is masked again and the countdown is gone.
  await rerender(<Detail payload={card} id="another" />)
  await expect.element(article).toMatchTextContent(/Card number•{15}Show/)
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement()
})

// The message stands in the footer, below the notes. With 200 lines of notes in a box 400 pixels
// high, it would be far out of sight if it just followed them.
it('says that something was copied where it is seen, however long the notes are', async () => {
  await render(
    <div style={{ height: 400, paddingBottom: 24, overflow: 'auto' }}>
      <Detail payload={{ ...card, notes: 'A line\n'.repeat(200) }} />
    </div>,
  )
  await button('Copy card number').click()
  await expect.element(page.getByRole('timer')).toBeInViewport({ ratio: 0.95 })
})

it('counts down by the clock, since timers of a hidden tab run late', async () => {
  // The spy calls through to the real clock until a value is set, so the countdown starts at the
  // true time.
  const now = vi.spyOn(performance, 'now')
  await render(<Detail payload={card} />)
  await button('Copy card number').click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Copied. Clipboard clears in 30s.')
  // The argument is worked out before the mock takes effect, so this is the real time plus 20
  // seconds. Of the 30 seconds 10 are left, or 9 if the steps before took a moment. From here the
  // clock stands still.
  now.mockReturnValue(performance.now() + 20_000)
  await expect.element(page.getByRole('status')).toMatchTextContent(/clears in (9|10)s/)
  now.mockRestore()
})

it('counts nothing down when the browser refused to copy', async () => {
  const onCopy = vi.fn(async () => false)
  await render(<Detail payload={card} onCopy={onCopy} />)
  await button('Copy security code').click()
  // The status is empty before the copy has finished too, so without this wait the next check
  // would pass too early.
  await expect.poll(() => onCopy).toHaveResolved()
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement()
})

// Each row holds a description, the saved text and the expected `href`, where null means no link
// at all. The address in capitals shows that the link uses the parsed form, while the text stays
// as it was saved.
it.each([
  ['an address', 'https://github.com/login', 'https://github.com/login'],
  ['one in capitals', 'HTTP://GITHUB.COM', 'http://github.com/'],
  ['a name without a scheme', 'github.com', null],
  ['a script', 'javascript:alert(1)//https://github.com', null],
])('links to the website when it is saved as %s', async (_case, url, href) => {
  await render(<Detail payload={{ type: 'login', url }} />)
  await expect.element(page.getByText(url)).toBeVisible()
  expect(document.querySelector('dl a')?.getAttribute('href') ?? null).toBe(href)
  // The addresses stay selectable text or links, so the row has no copy button.
  await expect.element(button('Copy website')).not.toBeInTheDocument()
})

it('links to the first website of several addresses, and shows the others', async () => {
  // The app address comes first but can't be opened as a website, so the link has to go to the
  // second entry.
  const url = 'androidapp://com.bank,https://bank.example/login,https://bank.test'
  await render(<Detail payload={{ type: 'login', url }} />)
  const link = page.getByRole('link')
  await expect.element(link).toHaveTextContent('https://bank.example/login')
  await expect.element(link).toHaveAttribute('href', 'https://bank.example/login')
  // The first and third entries remain as text, joined by a line break that the match reads as a
  // space.
  await expect.element(page.getByText('androidapp://com.bank https://bank.test')).toBeVisible()
})

it('shows the current one-time code, or that there can be none', async () => {
  const onCopy = vi.fn(async () => true)
  const login = { type: 'login', title: 'GitHub', totpSecret: 'GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ' }
  const { rerender } = await render(<Detail payload={login} onCopy={onCopy} />)
  await expect.element(page.getByRole('timer')).toHaveAccessibleName(/^\d+ seconds left$/)
  await button('Copy one-time code').click()
  // The code depends on the time, so only its shape of six digits can be checked.
  expect(onCopy).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^\d{6}$/), 'One-time code')
  await rerender(<Detail payload={{ ...login, totpSecret: 'nonsense!' }} />)
  await expect.element(page.getByText('Invalid TOTP secret')).toBeVisible()
})

/**
 * Shared by the first two cases below. The second overrides the agents and operations.
 */
const rotation = { status: 'needed', agents: ['codex', 'scout'], operations: ['USE', 'EDIT'] }

// The cases differ in what the banner can know. An https address gives a link to change the
// password, an http one doesn't. A REVEAL among the operations turns "set" into "saw", an empty
// list of agents reads as unknown, and an API secret has no password to generate.
it.each<[string, object, string, string[]]>([
  [
    'a login that agents changed',
    { type: 'login', url: 'https://github.com/x', rotation },
    'An agent set this value (codex, scout).',
    ['Generate new password', 'Change it at github.com', 'Enter new value'],
  ],
  [
    'a login on an http website that somebody saw',
    { type: 'login', url: 'http://github.com', rotation: { ...rotation, agents: [], operations: ['EDIT', 'REVEAL'] } },
    'An agent saw this value (unknown agent).',
    ['Generate new password', 'Enter new value'],
  ],
  [
    'an API secret without a settings page',
    { type: 'api_secret', rotation: { status: 'needed' } },
    "Add the provider's key settings page in Edit for a direct link.",
    ['Enter new value'],
  ],
])('says how to replace the secret of %s', async (_case, payload, message, actions) => {
  await render(<Detail payload={payload as ItemPayload} />)
  // The footer's copy message has the role of a status as well, so the banner is picked by its
  // text.
  const banner = page.getByRole('status').filter({ hasText: 'Needs rotation' })
  await expect.element(banner).toMatchTextContent(message)
  // Links and buttons in document order, so the comparison also fixes the order of the actions.
  const names = [...banner.element().querySelectorAll('a, button')].map((action) => action.textContent)
  expect(names).toEqual(actions)
})

it('keeps the previous secret until the new one is confirmed', async () => {
  const onConfirmPrevious = vi.fn()
  // Built from local date parts, so the day reads as 4 August in whatever time zone the test runs.
  // Months count from 0, hence 7.
  const secretHistory = [{ field: 'password', value: 'before', replacedAt: new Date(2025, 7, 4).toISOString() }]
  const payload = { type: 'login', title: 'GitHub', password: 'after' }
  await render(<Detail payload={{ ...payload, secretHistory }} onConfirmPrevious={onConfirmPrevious} />)
  await expect.element(article).toMatchTextContent(/Previous value•{8}replaced 4 Aug 2025/)
  await button('Confirm it works').click()
  const question = page.getByRole('alertdialog', { name: 'Delete the previous password?' })
  await question.getByRole('button', { name: 'Keep it' }).click()
  // The second press of a double click, where the question has come under the pointer.
  await button('Confirm it works').click()
  // A click on the element itself goes off at once, while a locator's click waits until the button
  // can be acted on. The first stands for the stray second press and must delete nothing; the
  // second is the deliberate one.
  const deletes = question.getByRole('button', { name: 'Delete previous password' })
  ;(deletes.element() as HTMLElement).click()
  expect(onConfirmPrevious).not.toHaveBeenCalled()
  await deletes.click()
  await expect.element(question).not.toBeInTheDocument()
  // The payload comes back without `secretHistory` and with the time of the confirmation.
  expect(onConfirmPrevious).toHaveBeenCalledExactlyOnceWith({ ...payload, secretConfirmedAt: expect.any(String) })
})

it('shows every previous value that may still work, the newest first, and says how many a confirmation deletes', async () => {
  const onCopy = vi.fn(async () => true)
  // Index 0 is 30 August and index 11 is 19 August, so the entries run from the newest to the
  // oldest.
  const secretHistory = Array.from({ length: 12 }, (_, index) => {
    return { field: 'password', value: `before-${index + 1}`, replacedAt: new Date(2025, 7, 30 - index).toISOString() }
  })
  const payload = { type: 'login', title: 'GitHub', password: 'now' }
  await render(<Detail payload={{ ...payload, secretHistory }} onCopy={onCopy} />)
  await expect
    .element(article)
    .toMatchTextContent(/Previous value•{8}replaced 30 Aug 2025.*Previous value 2•{8}replaced 29 Aug 2025/)
  // Ten rows are shown at first, so the eleventh has no button until the list is opened.
  await expect.element(button('Copy previous value 11')).not.toBeInTheDocument()
  await button('Show all 12').click()
  await button('Copy previous value 12').click()
  expect(onCopy).toHaveBeenCalledExactlyOnceWith('before-12', 'Previous value 12')
  // Copying a value must not reveal it.
  await expect.element(article).not.toMatchTextContent('before-')

  await button('Confirm it works').click()
  const question = page.getByRole('alertdialog', { name: 'Delete the 12 previous passwords?' })
  await expect.element(question.getByRole('button', { name: 'Delete 12 previous passwords' })).toBeVisible()
})

// These are widths of common phones, where the mask, the date and the buttons compete for one
// line.
it.each([320, 360, 390, 430])('breaks no word beside a previous secret on a screen of %i pixels', async (width) => {
  await page.viewport(width, 844)
  const secretHistory = [{ field: 'password', value: 'x'.repeat(16), replacedAt: new Date(2025, 7, 4).toISOString() }]
  await render(<Detail payload={{ type: 'login', title: 'GitHub', password: 'after', secretHistory }} />)
  // The note's first child is its text node, which a range needs in order to count in characters.
  const [text] = page.getByText('replaced 4 Aug 2025').element().childNodes
  const word = document.createRange()
  word.setStart(text!, 0)
  word.setEnd(text!, 'replaced'.length)
  // A range has one rectangle for each line it touches, so a word broken over two lines would give
  // two.
  expect(word.getClientRects()).toHaveLength(1)
})

it('offers what can be done with the item', async () => {
  const calls = vi.fn()
  // Each handler records a name of its own, so one list shows both that the right one ran and in
  // which order.
  const all = { onShare: () => calls('share'), onShareWithAgent: () => calls('agent'), onPin: () => calls('pin') }
  const { rerender } = await render(<Detail payload={{ type: 'login' }} {...all} />)
  await button('Share this item').click()
  await button('Share with an agent').click()
  await button('Pin this item').click()
  expect(calls.mock.calls.flat()).toEqual(['share', 'agent', 'pin'])
  // The agent handler is still passed, but the item is now a card, and only logins can be shared
  // with an agent.
  await rerender(<Detail payload={{ type: 'card', pinned: true }} {...all} conflictCopy />)
  await expect.element(button('Unpin this item')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(button('Share with an agent')).not.toBeInTheDocument()
  await expect.element(page.getByRole('alert')).toMatchTextContent('Edited on two devices')
})

it('opens whatever another client wrote', async () => {
  // Arrays, numbers, objects and null stand where text is expected. Drawing any of them must not
  // throw, as that would leave the person without the whole item.
  const odd = {
    type: 'login',
    title: ['a'],
    username: 7,
    url: {},
    notes: null,
    passkeys: [null, { rpId: 'a.example' }],
  }
  // Turning this agent into a string throws, since its `toString` can't be called.
  const rotation = { status: 'needed', agents: [{ toString: null }] }
  const payload = { ...odd, secretHistory: [null], rotation, createdAt: 'once', collection: 5 }
  await render(<Detail payload={payload as unknown as ItemPayload} />)
  // The number is shown as text. The null passkey gives "Account · " with nothing after it, and
  // the next one adds its `rpId`, hence the two accounts in a row.
  await expect.element(article).toMatchTextContent(/Username7.*PasskeysAccount · Account · a\.example/)
})
