/*
 * Drives the share dialog in a browser through its visible controls, with mocks in place of the
 * actions that would reach the server. The variables people and toConfirm play the part of the
 * app's data: the mocks read them when called, so a test can change them halfway. beforeEach
 * resets them together with the mocks. The stylesheets are loaded because the test with 200 items
 * measures the real layout.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import { type DecryptedItem, emptyRecipientPins, type ItemPayload, withRecipientPin } from '@orvane-tavra/web-core'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { Access, AccessChange, ChangeProblem, FoundRecipient, ShareTarget } from '../../../lib/sharing-views.ts'
import { ShareDialog } from './ShareDialog.tsx'
import type { SharingOptions } from './use-sharing.ts'

/**
 * Exact, since "Revoke" would otherwise also match "Revoke together".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Locators search the page when they are used, so these can be made before anything is rendered.
 */
const field = page.getByRole('textbox', { name: 'Recipient user ID or sharing code' })
const box = page.getByRole('checkbox', { name: "I've confirmed this fingerprint with them" })

/**
 * Everybody gets the same keyId, so the tests tell people apart by user ID and by the fingerprint
 * text made from it.
 */
const identityOf = (userId: string) => ({ userId, keyId: `sha256:${'b'.repeat(64)}` }) as SharingIdentity
const found = (userId: string): FoundRecipient => ({
  identity: identityOf(userId),
  fingerprint: `KEY-OF-${userId}`,
  code: null,
  // Reads the variable when called, not when the person is found, so a test can change the items
  // after the lookup.
  itemsToConfirm: () => toConfirm,
})

const vaultTarget = { type: 'vault', vault: { id: 'personal' } } as ShareTarget
const bank = { type: 'item', item: { payload: { title: 'Bank' } } } as unknown as ShareTarget

let people: Access[]
let toConfirm: DecryptedItem[]
/**
 * Shared by all tests, which is why calls and queued answers have to be cleared before each one.
 */
const actions = {
  onLookUp: vi.fn<SharingOptions['onLookUp']>(),
  onListAccess: vi.fn<SharingOptions['onListAccess']>(),
  onShare: vi.fn<SharingOptions['onShare']>(),
  onRevoke: vi.fn<SharingOptions['onRevoke']>(),
  onClose: vi.fn(),
}
/**
 * The answer to a change whose vault has already been read again. A failure is a problem inside a
 * resolved answer, not a rejection.
 */
const ended = (problem: ChangeProblem | null = null): AccessChange => ({ problem, refreshed: Promise.resolve() })

beforeEach(() => {
  // Drops implementations as well as calls, so the defaults below have to be set after it.
  vi.resetAllMocks()
  toConfirm = []
  // Both have a generation, so each row offers a Revoke button.
  people = ['eve', 'cy'].map((userId) => ({ userId, generation: 1 }))
  actions.onLookUp.mockImplementation(async (userId) => found(userId))
  // Hands out a copy, so a later push to people reaches the dialog only when access is listed
  // again.
  actions.onListAccess.mockImplementation(async () => [...people])
  actions.onShare.mockResolvedValue(ended())
  actions.onRevoke.mockResolvedValue(ended())
})

/** The dialog in an app that remembers a key as soon as somebody has tried to share with it. */
function App({ target = vaultTarget }: { target?: ShareTarget }) {
  // Closing really takes the dialog off the page, which the tests on closing wait for.
  const [isOpen, setOpen] = useState(true)
  const [pins, setPins] = useState(emptyRecipientPins)
  if (!isOpen) return null
  return (
    <ShareDialog
      {...actions}
      target={target}
      recipientPins={pins}
      onShare={async (recipient) => {
        const change = await actions.onShare(recipient)
        // The pin is set before refreshed resolves, and also when the answer carries a problem. A
        // failed first attempt therefore leaves the key remembered for the second one.
        return { ...change, refreshed: change.refreshed.then(() => setPins(withRecipientPin(null, identityOf('ben')))) }
      }}
      onClose={() => {
        actions.onClose()
        setOpen(false)
      }}
    />
  )
}

it('shares after the fingerprint was confirmed, at the second attempt when the first one fails', async () => {
  await render(<App />)
  await field.fill('ben')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('KEY-OF-ben')).toBeVisible()
  // The key has been found but not confirmed yet, which is not enough to share.
  await expect.element(button('Send encrypted share')).toBeDisabled()
  await box.click()

  // Queued for one call only, so the second attempt gets the default success from beforeEach.
  actions.onShare.mockResolvedValueOnce(ended({ text: 'no connection' }))
  await button('Send encrypted share').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('no connection')
  // The key was remembered despite the failure. The next click works without ticking the box
  // again, so the confirmation has to survive the change of pins.
  await expect.element(page.getByText(/^✓ Same key you verified on/)).toBeVisible()

  // Added before the click, because the dialog is expected to list access again after a share and
  // to find ben there.
  people.push({ userId: 'ben', generation: 1 })
  await button('Send encrypted share').click()
  await expect.element(page.getByText('Shared with: ben')).toBeVisible()
  await expect.element(page.getByRole('listitem').getByText('ben')).toBeVisible()
  await expect.element(field).toHaveValue('')
  expect(page.getByRole('alert').query()).toBeNull()
  const toBen = [expect.objectContaining({ identity: identityOf('ben') })]
  // Compares the whole list of calls, so a missing, additional or different one would fail.
  expect(actions.onShare.mock.calls).toEqual([toBen, toBen])
})

/**
 * Builds an item that keeps the given number of previous secrets: a count of 3 yields the values
 * "0", "1" and "2". The random record ID keeps items with equal payloads apart.
 */
const keeping = (count: number, payload: ItemPayload): DecryptedItem => {
  const secretHistory = Array.from({ length: count }, (_, index) => ({ field: '', value: `${index}`, replacedAt: '' }))
  return { record: { id: crypto.randomUUID() }, payload: { secretHistory, ...payload } } as DecryptedItem
}

/**
 * Leaves the fingerprint confirmed, so that from here on only previous values can hold back the
 * share.
 */
async function lookUpBen() {
  await field.fill('ben')
  await userEvent.keyboard('{Enter}')
  // The click waits for the box, which appears once the lookup has answered.
  await box.click()
}

// Each row names the case, the items to confirm, what is shared, the text that the panel must
// match and the label of its box. The target decides between the wording for an item and the one
// for a vault.
it.each<[string, DecryptedItem[], ShareTarget, RegExp, string]>([
  [
    'a login',
    [keeping(1, { type: 'login' })],
    bank,
    /still keeps its previous password.*never shared.*sign in with it first/,
    "I've used the new password and it works",
  ],
  [
    'an API secret that was changed often',
    [keeping(3, { type: 'api_secret' })],
    bank,
    /still keeps 3 previous secrets.*never shared.*use it first/,
    "I've used the new secret and it works",
  ],
  [
    'a vault',
    [keeping(1, { type: 'login', title: 'Bank', username: 'ana' }), keeping(2, { type: 'login', title: 'Mail' })],
    vaultTarget,
    /2 items still keep.*never shared.*press “Confirm it works”.*Bank ana.*Mail/,
    "I've used the new ones and they all work",
  ],
])(
  'shares %s only once the new value is confirmed, as the person saw it',
  async (_what, items, target, text, works) => {
    // Set before the lookup, so the panel appears together with the fingerprint.
    toConfirm = items
    const { rerender } = await render(<App target={target} />)
    await lookUpBen()
    const panel = page.getByRole('region', { name: 'Previous values' })
    await expect.element(panel).toMatchTextContent(text)
    // The fingerprint is ticked by now, so it is the previous values that keep the button
    // disabled.
    await expect.element(button('Send encrypted share')).toBeDisabled()
    await panel.getByRole('checkbox', { name: works }).click()
    await expect.element(button('Send encrypted share')).toBeEnabled()

    // Another device changes one of them.
    toConfirm = [keeping(4, items[0]!.payload), ...items.slice(1)]
    // The variable is no React state, so a new render is needed for the dialog to notice. The tick
    // given for the former list must not count for the new one.
    await rerender(<App target={target} />)
    await expect.element(button('Send encrypted share')).toBeDisabled()
    await panel.getByRole('checkbox').click()
    await button('Send encrypted share').click()
    await expect.element(page.getByText('Shared with: ben')).toBeVisible()
    // The first record ID differs between the two lists, so this proves that the list ticked last
    // was passed on.
    expect(actions.onShare).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ confirmedItems: toConfirm }))
  },
)

// A narrow and a wide screen, both 760 pixels high, which is far too low for 200 items.
it.each([360, 1280])(
  'keeps the box in reach on a screen of %i pixels when 200 items are to be confirmed',
  async (width) => {
    await page.viewport(width, 760)
    const title = 'A login with a very long name that nobody would ever want to read twice'
    toConfirm = Array.from({ length: 200 }, () => keeping(1, { type: 'login', title }))
    await render(<App />)
    await lookUpBen()
    const list = page.getByRole('list', { name: 'Items with previous values' })
    const { clientHeight, scrollHeight, clientWidth, scrollWidth } = list.element()
    // Less than 200 pixels are visible of more than 3000, so the list scrolls by itself and
    // doesn't push the box away. Equal widths mean that the long titles wrap and cause no
    // scrolling sideways.
    expect(clientHeight).toBeLessThan(200)
    expect(scrollHeight).toBeGreaterThan(3000)
    expect(scrollWidth).toBe(clientWidth)
    // The list can be scrolled by keyboard, and the box comes right after it.
    ;(list.element() as HTMLElement).focus()
    await userEvent.keyboard('{End}')
    await expect.poll(() => list.element().scrollTop).toBeGreaterThan(2000)
    // Tab has to move from the list to the box and the space has to tick it. The button is enabled
    // only if the focus landed there.
    await userEvent.keyboard('{Tab} ')
    await expect.element(button('Send encrypted share')).toBeEnabled()
  },
)

it('allows no further change of access until the vault was read again', async () => {
  // Resolved by hand, which holds the dialog in the moment between the end of the share and the
  // new reading of the vault.
  const refreshed = Promise.withResolvers<void>()
  actions.onShare.mockResolvedValueOnce({ problem: null, refreshed: refreshed.promise })
  await render(<App />)
  await field.fill('ben')
  await button('Look up recipient').click()
  await box.click()
  await button('Send encrypted share').click()
  await expect.element(page.getByText('Shared with: ben')).toBeVisible()
  // The share is already reported as done, yet the change counts as running until refreshed
  // resolves.
  await expect.element(button('Revoke').first()).toBeDisabled()
  refreshed.resolve()
  await expect.element(button('Revoke').first()).toBeEnabled()
})

it('shows the key of no other person than the field names', async () => {
  const answer = Promise.withResolvers<FoundRecipient>()
  // Only the first lookup hangs. The second one gets the default answer for whoever is named.
  actions.onLookUp.mockReturnValueOnce(answer.promise)
  await render(<App />)
  await field.fill('ben')
  await button('Look up recipient').click()
  await expect.element(button('Look up recipient')).toBeDisabled()
  // From here on the field names dee, so the late answer for ben belongs to a text that is gone.
  await field.fill('dee')
  answer.resolve(found('ben'))
  await button('Look up recipient').click()
  await expect.element(page.getByText('KEY-OF-dee')).toBeVisible()
  expect(page.getByText('KEY-OF-ben').query()).toBeNull()

  // One letter less names somebody else, so the box for dee's key has to go at once.
  await field.fill('de')
  await expect.element(box).not.toBeInTheDocument()
})

// The three ways in which a pending revocation can end: done, a problem inside the answer, and a
// rejection.
it.each([
  ['succeeds', (answer: PromiseWithResolvers<AccessChange>) => answer.resolve(ended())],
  ['fails', (answer: PromiseWithResolvers<AccessChange>) => answer.resolve(ended({ text: 'no connection' }))],
  ['is overtaken by a lock', (answer: PromiseWithResolvers<AccessChange>) => answer.reject(new Error('locked'))],
])('asks for nothing and closes nothing when a revocation %s after the dialog was closed', async (_end, finish) => {
  const answer = Promise.withResolvers<AccessChange>()
  actions.onRevoke.mockReturnValueOnce(answer.promise)
  const { unmount } = await render(<App />)
  await button('Revoke').first().click()
  await expect.element(button('Rotating…')).toBeDisabled()
  // Closes the dialog while the revocation is still pending. The whole app is unmounted after
  // that.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await unmount()

  // Opening has listed the access and Escape has called onClose, so both are cleared to count only
  // what the late answer sets off.
  actions.onClose.mockClear()
  actions.onListAccess.mockClear()
  finish(answer)
  // A timer fires after the pending promise callbacks, so whatever the dialog would do with the
  // answer has happened before the checks.
  await new Promise((resolve) => setTimeout(resolve))
  expect(actions.onClose).not.toHaveBeenCalled()
  expect(actions.onListAccess).not.toHaveBeenCalled()
})

it('offers to revoke the access of two people together, and closes once that is done', async () => {
  const text = 'recipient key changed for cy: nothing was revoked'
  // The list in together is what brings up the second button. The refusal is queued once, so the
  // joint revocation succeeds.
  actions.onRevoke.mockResolvedValueOnce(ended({ text, together: ['eve', 'cy'] }))
  await render(<App />)
  await button('Revoke').first().click()
  await button('Revoke together').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(actions.onRevoke).toHaveBeenLastCalledWith(['eve', 'cy'], people, expect.any(Function))
})

it('offers to revoke an item only for people who were given it, and not for those who have its vault', async () => {
  // eve has a share of the item besides the vault, whereas cy has the vault alone, shown by a
  // generation of null.
  people = [
    { userId: 'eve', generation: 1, hasVault: true },
    { userId: 'cy', generation: null, hasVault: true },
  ]
  await render(<App target={bank} />)
  await expect.element(page.getByText('Has the whole vault · read only')).toHaveLength(2)
  // The click needs exactly one match, so it would fail if cy had a button too.
  await button('Revoke').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(actions.onRevoke).toHaveBeenCalledExactlyOnceWith(['eve'], people, expect.any(Function))
})
