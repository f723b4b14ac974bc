/*
 * Runs the Health screen in a real browser and checks it through what a person sees: texts, roles
 * and accessible names. Most tests render the Health helper, which fills in harmless props, and
 * override just those they are about. One test renders NeedsAttention and IssueCounts directly,
 * because the screen takes the strength state from a hook and not from a prop. Logins and passkeys
 * are built with equal ids and titles, so a callback's argument can be compared with the name on
 * the page.
 */
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { PasskeyEntry } from '@orvane-tavra/web-core/records'
import type { ComponentProps } from 'react'
import { afterEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../components.css'
import { HealthScreen } from './HealthScreen.tsx'
import { IssueCounts } from './IssueCounts.tsx'
import { NeedsAttention } from './NeedsAttention.tsx'
import type { OnFindBreaches } from './use-breach-check.ts'

afterEach(() => vi.restoreAllMocks())

/**
 * Twelve characters, which is just enough not to be listed as "Under 12 characters".
 */
const STRONG = 'vY7#kq!Rz2pW'
/**
 * With exact, the whole name has to match, so "Fix Trap" can't be found by a part of some longer
 * name.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * The cast lets a test give just the fields that matter to it. The title doubles as the record's
 * id.
 */
const login = (title: string, payload: object = {}) =>
  ({ record: { id: title, vaultId: 'personal' }, payload: { type: 'login', title, ...payload } }) as DecryptedItem

const passkey = (label: string) =>
  ({ credentialId: label, label, createdAt: '2026-03-01T00:00:00.000Z' }) as PasskeyEntry

/**
 * Shared by several tests, which therefore look at its last call and not at the number of calls.
 */
const onOpenItem = vi.fn()

/**
 * The given props are spread last and win over the defaults. onAddPasskey has no default, so the
 * button for adding a passkey is missing unless a test passes it.
 */
function Health(props: Partial<ComponentProps<typeof HealthScreen>>) {
  return (
    <HealthScreen
      items={[]}
      passkeys={[]}
      onFindBreaches={async () => []}
      onOpenItem={onOpenItem}
      onOpenTotpSetup={() => {}}
      onRemovePasskey={async () => {}}
      {...props}
    />
  )
}

it('lists the logins that need attention, the worst first, and counts what is wrong', async () => {
  // Eleven characters, one below the limit. Bank and Shop share this password, so both are short
  // and reused; Empty has no password and isn't listed.
  const password = STRONG.slice(0, 11)
  const items = [login('Bank', { password }), login('Shop', { password, url: 'HTTP://shop.example' }), login('Empty')]
  await render(<Health items={items} />)
  await expect.element(page.getByText(/^2 logins need attention\. .+ press Edit and save the new one/)).toBeVisible()
  const rows = page.getByRole('region', { name: 'Needs attention' }).getByRole('listitem')
  // Text content has no gaps between elements: "S" is the letter tile, then come the title, the
  // issues, the tag "Reused" and the button "Fix".
  await expect.element(rows.first()).toHaveTextContent('SShopUnder 12 characters · Reused · http:// siteReusedFix')
  await expect.element(rows.last()).toHaveTextContent('BBankUnder 12 characters · ReusedReusedFix')
  await expect
    .element(page.getByRole('region', { name: 'Security' }))
    .toHaveTextContent('SecurityWeak0Under 12 characters2Reused2http:// sites1')
})

it('leads to a website to fix a password, and to nothing else', async () => {
  // In turn: a full address, one without a scheme, one whose colon starts a port, a list that
  // begins with an app's address, and a script.
  const items = [
    login('Shop', { password: 'x', url: 'https://shop.example/account' }),
    login('Short', { password: 'z', url: 'short.example' }),
    login('Port', { password: 'w', url: 'port.example:8443/login' }),
    login('Several', { password: 'v', url: 'androidapp://com.one,https://one.example,https://two.example' }),
    login('Trap', { password: 'y', url: 'javascript:alert(1)' }),
  ]
  await render(<Health items={items} />)
  const link = page.getByRole('link', { name: 'Fix Shop' })
  await expect.element(link).toHaveAttribute('href', 'https://shop.example/account')
  await expect.element(link).toHaveAttribute('rel', 'noopener noreferrer')
  for (const [title, href] of [
    ['Short', 'https://short.example/'],
    ['Port', 'https://port.example:8443/login'],
    ['Several', 'https://one.example/'],
  ]) {
    await expect.element(page.getByRole('link', { name: `Fix ${title}` })).toHaveAttribute('href', href)
  }
  // The lookup finds buttons only, so this fails if the script address were ever drawn as a link.
  await button('Fix Trap').click()
  expect(onOpenItem).toHaveBeenLastCalledWith('Trap')
})

it.each([
  ['pending', 'Checking password strength…', 'Checking'],
  ['failed', /^Couldn't load the password-strength check/, 'Not checked'],
] as const)('claims nothing about weak passwords while the check is %s', async (strength, news, count) => {
  await render(
    <>
      <NeedsAttention logins={[]} items={[]} strength={strength} onOpenItem={onOpenItem} />
      <IssueCounts logins={[]} strength={strength} />
    </>,
  )
  await expect.element(page.getByText(news)).toBeVisible()
  await expect.element(page.getByRole('img', { name: count })).toBeVisible()
  // An empty list of logins isn't proof while the strength is unknown, so the all-clear line must
  // be absent.
  expect(page.getByText('No weak, short, reused or http:// logins.').query()).toBeNull()
})

it('shows thousands of logins a part at a time', async () => {
  // These logins have no password and so appear only in the list of one-time codes. It starts with
  // 100 rows and adds 100 a click: 250 leaves 150, then 50, then none.
  const items = Array.from({ length: 250 }, (_, number) => login(`Login ${number}`, { totpSecret: 'ABC' }))
  await render(<Health items={items} />)
  await button('Show more (150 left)').click()
  await button('Show more (50 left)').click()
  await expect.element(page.getByText('Login 249')).toBeInTheDocument()
  expect(page.getByText(/^Show more/).query()).toBeNull()
})

it('opens the setup of a one-time code where there is none', async () => {
  const onOpenTotpSetup = vi.fn()
  await render(
    <Health items={[login('Bank'), login('Shop', { totpSecret: 'ABC' })]} onOpenTotpSetup={onOpenTotpSetup} />,
  )
  // A button's name is made of its texts. The pattern starts at the title, which keeps it apart
  // from names such as "Open Bank".
  await page.getByRole('button', { name: /^Bank.*Not set up/ }).click()
  expect(onOpenTotpSetup).toHaveBeenCalledExactlyOnceWith('Bank')
  await page.getByRole('button', { name: /^Shop.*: Set up/ }).click()
  expect(onOpenItem).toHaveBeenLastCalledWith('Shop')
})

it('keeps the last breach result when another check fails, and stops a check when the screen closes', async () => {
  // Finds one breach by default. The "Once" variants below each replace a single later call.
  const onFindBreaches = vi.fn<OnFindBreaches>(async () => [{ itemId: 'Shop', title: 'Shop', breachCount: 17_000 }])
  const screen = await render(<Health onFindBreaches={onFindBreaches} />)
  await button('Check for breached passwords').click()
  const callout = page.getByText(
    `The Shop password has appeared ${(17_000).toLocaleString()} times in known breaches. Change it soon.`,
  )
  await expect.element(callout).toBeVisible()

  onFindBreaches.mockRejectedValueOnce(new Error('breach check failed (HTTP 503)'))
  await button('Check again').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('breach check failed (HTTP 503)')
  await expect.element(callout).toBeVisible()

  // Reports one password as asked and then never settles, which keeps the check running until the
  // screen is unmounted.
  onFindBreaches.mockImplementationOnce(({ onAsk }) => {
    onAsk()
    return new Promise(() => {})
  })
  await button('Check again').click()
  await expect.element(button('Checking…')).toBeDisabled()
  await expect.element(page.getByText('Passwords checked: 1')).toBeVisible()
  const { signal } = onFindBreaches.mock.lastCall![0]
  // Looked at before the unmount as well, so that the abort can only come from closing the screen.
  expect(signal.aborted).toBe(false)
  await screen.unmount()
  expect(signal.aborted).toBe(true)
})

it('adds a passkey under a name of its own, and no eleventh', async () => {
  const onAddPasskey = vi.fn(async () => {})
  const screen = await render(<Health passkeys={[passkey('Mine')]} onAddPasskey={onAddPasskey} />)
  await button('Add a passkey').click()
  await expect.element(page.getByText('Passkey added. You can now unlock with it.')).toBeVisible()
  // The rest of the name depends on the platform that the browser reports, so only its start is
  // compared.
  expect(onAddPasskey).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^Passkey/))

  const ten = Array.from({ length: 10 }, (_, number) => passkey(`${number}`))
  await screen.rerender(<Health passkeys={ten} onAddPasskey={onAddPasskey} />)
  await expect.element(button('Add a passkey')).toBeDisabled()
})

it('removes a passkey after a question, even where none can be added', async () => {
  // The first question is answered with Cancel, the later ones with OK.
  const asked = vi.spyOn(window, 'confirm').mockReturnValueOnce(false).mockReturnValue(true)
  // Uses screen before the line that assigns it, which works because the callback runs only after
  // a click. Rendering again without passkeys does what a parent does after a removal.
  const onRemovePasskey = vi.fn(async () => screen.rerender(<Health onRemovePasskey={onRemovePasskey} />))
  const screen = await render(<Health passkeys={[passkey('Mine')]} onRemovePasskey={onRemovePasskey} />)
  expect(button('Add a passkey').query()).toBeNull()

  await button('Remove Mine').click()
  expect(onRemovePasskey).not.toHaveBeenCalled()
  await button('Remove Mine').click()
  await expect.element(page.getByText('Passkey removed.')).toBeVisible()
  expect(asked).toHaveBeenLastCalledWith('Remove passkey "Mine"?')
  expect(onRemovePasskey).toHaveBeenCalledExactlyOnceWith('Mine')

  // A new key makes React mount the screen afresh. The message is gone with the old state, so the
  // card has no reason left to stay.
  await screen.rerender(<Health key="opened again" />)
  // Waits for a heading that is sure to come, so the missing one below isn't just one that hasn't
  // been drawn yet.
  await expect.element(page.getByRole('heading', { name: 'Breach check' })).toBeVisible()
  expect(page.getByRole('heading', { name: 'Passkeys' }).query()).toBeNull()
})
