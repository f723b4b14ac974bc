/*
 * Drives the whole Shield screen in a browser, starting at the connect view, from choosing an app
 * to its ticket. The gateway and the key flows are fakes that each test shapes through openFlow.
 * Several tests hold back an answer with a promise they settle themselves, or change what the
 * gateway reports after an unlock, to see that the screen neither shows stale facts nor acts too
 * early.
 */
import '@orvane-tavra/tavra-ui/tokens.css'
import '../../../components.css'
import type { ConnectedApp, ShieldStatus } from '@orvane-tavra/desktop-bridge'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { KeyFlows } from '../keys/key-choice.ts'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'
import { ShieldScreen } from '../shell/ShieldScreen.tsx'
import { aGateway, aKeyItem, aSnapshot, aTicket, at, DAY, NOW } from '../test/shield-records.ts'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The start anchor keeps out buttons such as Connect OpenCode, and the space asks for more text
 * after the name, as the buttons of the app step have.
 */
const app = (name: string) => button(new RegExp(`^${name} `))
/**
 * Forced, so the click skips the checks whether the radio button itself can be reached by the
 * pointer.
 */
const pick = (name: string | RegExp) => page.getByRole('radio', { name }).click({ force: true })
/**
 * The key that should be preselected stands second, so that merely taking the first of the vault
 * would fail.
 */
const items = [aKeyItem('first', { title: 'First' }), aKeyItem('anthropic-key', { title: 'Work' })]

/**
 * The answer to a successful connection. It carries no warnings, which lets the first test check
 * that these arrive by a later reading of the apps.
 */
const CONNECTED: ConnectedApp = {
  id: 'new',
  ticket: { rules: { anthropic: 'allowed' }, dailyCap: { kind: 'requests', amount: 200 }, expiresAt: at(7 * DAY) },
}

interface Options {
  data?: Partial<ShieldSnapshot>
  gateway?: Partial<ShieldGateway>
  connectWithKey?: KeyFlows['connectWithKey']
}

/**
 * Renders the screen with the same snapshot as its initial data and behind its gateway. Returns
 * the spy on connectWithKey, so that a test can check how often and with what it was called.
 */
async function openFlow({ data: changes, gateway, connectWithKey = async () => CONNECTED }: Options = {}) {
  const data = aSnapshot(changes)
  const flows = { applyKeyChoice: vi.fn(), connectWithKey: vi.fn(connectWithKey) }
  await render(
    <ShieldScreen
      gateway={aGateway(data, gateway)}
      items={items}
      keyFlows={flows}
      now={NOW}
      initialData={data}
      initialView="connect"
    />,
  )
  return flows.connectWithKey
}

it('leads from the app and its key to a ticket', async () => {
  const apps = [aTicket()]
  const connectWithKey = await openFlow({
    gateway: { apps: async () => apps },
    // Adds the ticket to the very array that the gateway's apps returns, so the next reading finds
    // it along with its warning.
    async connectWithKey() {
      apps.push(aTicket({ id: 'new', warnings: [{ kind: 'file', name: '~/auth.json' }] }))
      return CONNECTED
    },
  })
  await app('OpenCode').click()
  // The key that Shield uses already is chosen, not the first of the vault.
  await expect.element(page.getByRole('radio', { name: /^Work/ })).toBeChecked()
  // This click is what the expected backup: false below comes from.
  await page.getByRole('checkbox').click()
  await button('Connect OpenCode').click()
  // Exactly once also rules out a second connection from the same press.
  expect(connectWithKey).toHaveBeenCalledExactlyOnceWith({
    app: 'opencode',
    backup: false,
    provider: expect.objectContaining({ id: 'anthropic' }),
    choice: { source: 'vault', pick: 'anthropic-key', secret: '' },
    providerKeys: aSnapshot().providerKeys,
  })
  await expect.element(page.getByText('200 CALLS A DAY')).toBeVisible()
  // The answer didn't know yet that the app has a key of its own.
  await expect.element(page.getByText('Connected to Shield, but can skip it')).toBeVisible()
  await button("Issue OpenCode's ticket").click()
  await expect.element(page.getByRole('heading', { name: "OpenCode's ticket" })).toBeVisible()
})

// The app still connects while access is off, but the success page has to say that its calls are
// refused for now.
it('promises no answers while AI access is off', async () => {
  await openFlow({ data: { status: { on: true, locked: false, accessOn: false } } })
  await app('OpenCode').click()
  await button('Connect OpenCode').click()
  await expect
    .element(page.getByText('AI access is off: its calls are refused until you turn it back on.'))
    .toBeVisible()
})

it('says nothing of AI access as it was before the unlock that connected the app', async () => {
  // Holds back the status after the unlock. Until it arrives, the screen has only the old one,
  // which says locked and access off.
  const afterwards = Promise.withResolvers<ShieldStatus>()
  const connectWithKey = await openFlow({
    data: { status: { on: true, locked: true, accessOn: false } },
    gateway: { status: () => afterwards.promise },
  })
  await app('OpenCode').click()
  await button('Connect OpenCode').click()
  // Waits until the connection has settled, since before that the missing text would prove
  // nothing.
  await expect.poll(() => connectWithKey.mock.settledResults).toHaveLength(1)
  // Gives a wrong message time to appear. An absence can't be waited for, as a check for it would
  // pass at once.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(page.getByText(/AI access is off/).elements()).toEqual([])
  // The new status has access on, so the success page may show now, still without the warning.
  afterwards.resolve(aSnapshot().status!)
  await expect.element(page.getByRole('heading', { name: 'OpenCode is connected.' })).toBeVisible()
  expect(page.getByText(/AI access is off/).elements()).toEqual([])
})

// The status and the preview both read the same variable, so the unlock changes them together. The
// screen must ask for the preview again afterwards instead of keeping the one from before.
it('shows the settings with the address that Shield has since the unlock', async () => {
  let status: ShieldStatus = { on: true, locked: true, accessOn: false }
  await openFlow({
    data: { status, providerKeys: null },
    gateway: {
      status: async () => status,
      previewConfig: async () => ({ file: 'opencode.json', text: status.locked ? 'any address' : 'its address' }),
      async unlock() {
        status = aSnapshot().status!
        return true
      },
    },
  })
  await app('OpenCode').click()
  await button('Unlock Tavra').click()
  await expect.element(page.getByText('its address')).toBeVisible()
})

// A new ticket replaces the app's old one, along with its rules. The old one allows OpenAI and
// Anthropic, so choosing Anthropic loses one provider, and choosing OpenRouter loses both.
it('says which providers an app loses by its new ticket', async () => {
  await openFlow({ data: { apps: [aTicket({ rules: { openai: 'allowed', anthropic: 'allowed' } })] } })
  await app('OpenCode').click()
  const loss = page.getByText(/The new ticket allows only/)
  // Builds the whole sentence around the varying part, so that the change from it to them is
  // checked too.
  const says = (text: string) =>
    expect.element(loss).toHaveTextContent(`The new ticket allows only ${text} afterwards.`)
  await says('Anthropic. To keep OpenAI, allow it there')
  await pick('OpenRouter')
  await says('OpenRouter. To keep OpenAI and Anthropic, allow them there')
  await button('Back').last().click()
  // Codex has no ticket among the apps given here, so it has nothing to lose.
  await app('Codex').click()
  await expect.element(loss).not.toBeInTheDocument()
})

it('keeps a pasted key through a refusal, and forgets it on the way back', async () => {
  // Can only be rejected, which keeps the connection pending for as long as the test needs.
  const outcome = Promise.withResolvers<never>()
  const connectWithKey = await openFlow({ connectWithKey: () => outcome.promise })
  await app('Codex').click()
  await expect.element(page.getByRole('heading', { name: 'Codex needs an OpenAI key' })).toBeVisible()
  await expect.element(button('Connect Codex')).toBeDisabled()
  const field = page.getByLabelText('OpenAI API key')
  await field.fill('sk-not-real')
  await button('Connect Codex').click()
  // Presses again during the wait, under the label that the button has by then. The call count
  // must stay at one.
  await button('Connecting…').click()
  expect(connectWithKey).toHaveBeenCalledOnce()
  // Otherwise its end would take the place of what the owner chooses for another app.
  await expect.element(button('Back')).toBeDisabled()
  await expect.element(field).toBeDisabled()

  // The refusal is about the lock, so the alert offers an unlock, and the pasted key must still be
  // there for another try.
  outcome.reject(new Error('Tavra locked while connecting. Unlock and connect again.'))
  await expect.element(page.getByRole('alert').getByRole('button', { name: 'Unlock Tavra' })).toBeVisible()
  await expect.element(field).toHaveValue('sk-not-real')
  await button('Back').click()
  await app('Codex').click()
  // Going back drops the secret and the old alert, so neither turns up when the app is chosen
  // again.
  await expect.element(field).toHaveValue('')
  expect(page.getByRole('alert').elements()).toEqual([])
})

// Answers may arrive in another order than they were asked for, and only the one for the current
// choice may be shown.
it('shows what is written into the settings of the app and provider chosen last', async () => {
  const slow = Promise.withResolvers<{ file: string; text: string }>()
  const previewConfig = vi.fn(async (id: string, provider?: string) => ({
    file: '~/settings',
    text: `${id} ${provider}`,
  }))
  // Only the first request gets the slow answer. Later ones fall back to the function above, which
  // names the app and the provider it was asked for.
  previewConfig.mockReturnValueOnce(slow.promise)
  await openFlow({ gateway: { previewConfig } })
  await app('OpenCode').click()
  await pick('OpenAI')
  await expect.element(page.getByText('opencode openai')).toBeVisible()
  // The answer for the earlier choice arrives last and must be ignored.
  slow.resolve({ file: '', text: 'too late' })
  // The right text is on the page already, so without a pause the next check would pass before a
  // late answer could replace it.
  await new Promise((resolve) => setTimeout(resolve, 20))
  await expect.element(page.getByText('opencode openai')).toBeVisible()
})

it('connects nothing before it is known which keys Shield has', async () => {
  const status = { on: true, locked: true, accessOn: false }
  // Replaced as a whole by the unlock. The functions of the gateway read the variable at each
  // call, so they report the new state from then on.
  let data = aSnapshot({ status, apps: null, providerKeys: null })
  await openFlow({
    data,
    gateway: {
      status: async () => data.status!,
      async unlock() {
        data = aSnapshot()
        return true
      },
      providerKeys: async () => ({ ...data.providerKeys }),
    },
  })
  await app('OpenCode').click()
  // With the keys unknown, the button isn't there at all, rather than disabled. It comes with the
  // unlock, once the key in use can be preselected.
  expect(button('Connect OpenCode').elements()).toEqual([])
  await button('Unlock Tavra').click()
  await expect.element(page.getByRole('radio', { name: /^Work/ })).toBeChecked()
  await expect.element(button('Connect OpenCode')).toBeEnabled()
})
