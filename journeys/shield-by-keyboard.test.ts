/** Shield with large text and the keyboard alone: everything can be read, and the focus is never lost or out of sight. */
import {
  type DesktopBridge,
  SHIELD_BROWSER_METHODS,
  SHIELD_PAGE_METHODS,
  type ShieldBrowserMethods,
  type ShieldGatewayMethods,
} from '@orvane-tavra/desktop-bridge'
import type { Page } from 'playwright'
import { expect, it } from 'vitest'
import { aBrowserSession, aCall, aCloudTicket, aTicket } from '../apps/web/src/screens/shield/test/shield-records.ts'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { anOwner } from './support/an-owner.ts'
import { findBarriers } from './support/barriers.ts'
import { signIn } from './support/person.ts'
import { findHiddenStops, findUnreadable } from './support/sight.ts'

const EMAIL = 'maya@example.org'
const LONG_TITLE = 'Research account of the harbour office, shared by Maya and Noor'
const SITE = 'catalogue.fremantlelibrary.example'
const REFUSAL =
  "That app's settings folder is a shortcut or link, or isn't owned by you, so nothing was changed. Make it a normal folder you own, then try again."
const TABS = ['Status', 'Apps', 'Keys', 'Activity', 'Cloud', 'Browser']

const journey = aVaultAndBrowser()

type Methods = ShieldGatewayMethods & ShieldBrowserMethods
/**
 * Ties each answer to what its method resolves to, so a change in the bridge's types shows up
 * here. A method may be left out, and is then refused.
 */
type Answers = { [Method in keyof Methods]?: Awaited<ReturnType<Methods[Method]>> }

/**
 * 86,400,000 milliseconds make a day. Counting from now keeps a ticket with inDays(6) valid and
 * one with inDays(-2) expired, whenever the test runs.
 */
const inDays = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString()

/**
 * Chosen to put many kinds of rows on the screens at once: valid and expired tickets, a warning, a
 * long label, a request that waits for the person, and calls with different results.
 */
const ANSWERS: Answers = {
  status: { on: true, locked: false, accessOn: true, cloudTickets: true, agentBrowser: true },
  apps: [
    aTicket({ expiresAt: inDays(6), rules: { openai: 'allowed', anthropic: 'never' } }),
    aTicket({ id: 'b', app: 'codex', expiresAt: inDays(6), dailyCap: { kind: 'requests', amount: 1 } }),
    aTicket({
      id: 'c',
      app: 'orvane-code',
      expiresAt: inDays(-2),
      warnings: [{ kind: 'env', name: 'OPENAI_API_KEY' }],
    }),
    aCloudTicket({ label: LONG_TITLE.slice(0, 60), expiresAt: inDays(6) }),
  ],
  activity: [
    ...['ok', 'unpriced', 'no_output_limit', 'blocked_flow'].map((result) =>
      aCall({ result, app: 'orvane-code', provider: 'openrouter', time: '2025-12-30T10:30:00.000Z' }),
    ),
    aCall({ result: 'provider_error', app: 'cloud', ticketId: 'ticket-away', model: 'deepseek/deepseek-chat-v3.1' }),
  ],
  pending: [],
  detectApps: { opencode: 'found', codex: 'found' },
  previewConfig: { file: '~/.codex/config.toml', text: 'base_url = "http://127.0.0.1:49152/openai"\n'.repeat(3) },
  browserSessions: {
    on: true,
    sessions: [aBrowserSession({ site: SITE, allowedHosts: [SITE, `*.${SITE}`], state: 'needs_you' })],
    requests: [
      {
        id: 'r',
        kind: 'approve_action',
        site: SITE,
        actionClass: 'send_post',
        reason: null,
        createdAt: inDays(0),
        expiresAt: inDays(1),
        text: `Your agent wants to send or post something on ${SITE}, page ${SITE}/comments. This approves this one action only.`,
      },
    ],
    activity: [
      {
        time: inDays(0),
        site: SITE,
        actionClass: 'account_security',
        outcome: 'blocked',
        sessionId: 's',
        agentId: 'a',
        purpose: 'p',
      },
    ],
  },
  flowPolicy: { strict: true, allowedProviders: [], revision: 1 },
}

/** Runs in the page, which takes the browser for the desktop's window. What has no answer is refused. */
function pretendDesktop({ answers, refusal }: { answers: Record<string, unknown>; refusal: string }) {
  // Playwright sends this function to the page as text, so it can use its argument and the page's
  // globals but nothing else from this module. A null answer becomes a rejection when the method
  // is called, not when the page loads.
  const methods = Object.entries(answers).map(([name, answer]) => [
    name,
    async () => answer ?? Promise.reject(new Error(refusal)),
  ])
  // Takes a listener, doesn't call it, and returns a function that ends the subscription.
  const never = () => () => {}
  globalThis.orvaneTavraDesktop = {
    apiUrl: location.origin,
    // Names the page's own origin as the chosen server, so the pretended desktop talks to the
    // test's vault.
    getServerChoice: async () => ({ choice: { mode: 'remote', url: location.origin }, configured: true }),
    shieldGateway: { contract: 1, ...Object.fromEntries(methods) },
    onDeepLink: never,
    onNewItem: never,
    onOpenPrivacy: never,
    onLock: never,
  } as Partial<DesktopBridge> as DesktopBridge
}

async function openShield(page: Page, answers: Answers) {
  // Gives every known method an entry, with null where there is no answer. The page then finds a
  // method that refuses, rather than none at all.
  const all = [...SHIELD_PAGE_METHODS, ...SHIELD_BROWSER_METHODS].map((name) => [name, answers[name] ?? null])
  // Both init scripts must be added before the sign-in loads the page, since they run ahead of its
  // own code.
  await page.addInitScript(pretendDesktop, { answers: Object.fromEntries(all), refusal: REFUSAL })
  await page.addInitScript(() => localStorage.setItem('ot.textSize', 'larger'))
  await signIn(page, journey.vault, EMAIL)
  await page.getByRole('button', { name: 'Agents view' }).press('Enter')
  await page.getByRole('radio', { name: 'Shield' }).press('Space')
  await page.getByRole('heading', { level: 2 }).waitFor()
}

it('can be read and used by keyboard on every screen, from a phone to a desk', async () => {
  // The account is made without a page. Both devices below sign in to it by the same address.
  const { api, session } = await anOwner(journey.vault, EMAIL)
  const key = { type: 'api_secret', title: LONG_TITLE, endpoint: 'https://api.openai.com/v1/', secret: 'sk-7741' }
  const { record } = await api.putItem(await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), key))
  // One provider has a key and two have none, so the Keys tab shows both cases.
  const providerKeys = { openai: record.id, anthropic: null, openrouter: null }

  // Faults are gathered and judged at the end, so one run reports all the places that need work
  // instead of stopping at the first.
  const found: string[] = []
  const states = {
    open: ANSWERS,
    locked: { ...ANSWERS, status: { ...ANSWERS.status!, locked: true, accessOn: false } },
  }
  // Each state needs a device of its own, because the answers are fixed when the page loads.
  for (const [state, answers] of Object.entries(states)) {
    const page = await journey.browser.newDevice({ reducedMotion: 'reduce' })
    await openShield(page, { ...answers, providerKeys })

    async function look(place: string) {
      // The rows of a long list are laid out when they are first drawn.
      await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))))
      // The body is the active element when the focused one was removed and nothing took over.
      // This is read before the searches, which may move the focus themselves.
      const isLost = await page.evaluate(() => document.activeElement === document.body)
      const faults = [...(await findUnreadable(page)), ...(await findHiddenStops(page))]
      // Looked for at the narrowest of the four widths alone.
      if (page.viewportSize()!.width === 360) faults.push(...(await findBarriers(page)))
      if (isLost) faults.push('the focus is lost')
      // An entry reads, for example, "Keys, locked, 360 wide: the focus is lost".
      found.push(...faults.map((fault) => `${place}, ${state}, ${page.viewportSize()!.width} wide: ${fault}`))
    }
    // Playwright focuses the button and then sends Enter, so where the focus is afterwards is up
    // to the app. The first match is taken because several rows can have a button with the same
    // name.
    const press = (name: string | RegExp) => page.getByRole('button', { name }).first().press('Enter')
    const openTab = (name: string) => page.getByRole('tab', { name }).press('Enter')

    // With large text, the second has the room of a phone with usual text. The third is a desk's window at 200 %.
    for (const [width, height] of [
      [360, 740],
      [488, 844],
      [640, 512],
      [1440, 900],
    ] as const) {
      // Resizes the page that is already open, so each size starts from where the one before it
      // ended.
      await page.setViewportSize({ width, height })
      for (const name of TABS) {
        await openTab(name)
        await look(name)
      }
      // The loop above ended on the Browser tab, so the way to a new ticket starts by going back.
      await openTab('Cloud')
      await press('New cloud ticket')
      await look('A new cloud ticket')
      await press(/^AI access/)
      await look('AI access')

      await openTab('Apps')
      // The prepared answers hold nothing for this, so the desktop refuses and the app has to show
      // the reason.
      await press(/^Disconnect/)
      await page.getByText(REFUSAL).waitFor()
      // It stays above the list, through which the keyboard goes once more.
      await page.getByRole('tab', { name: 'Apps' }).focus()
      await look('Apps after a refusal')
      await press(/^Ticket OpenCode/)
      await look('Ticket')
      await openTab('Apps')
      await press(/^Connect an AI app/)
      await look('Choose an app')
      await press(/^Codex/)
      await page.getByRole('radio', { name: 'Paste a new key' }).press('Space')
      await look('Add its key')
      // Takes the last "Back" on the page, as there can be more than one.
      await page.getByRole('button', { name: 'Back' }).last().press('Enter')
      await look('Choose another app')

      await openTab('Keys')
      await press('Change key, OpenAI')
      await look('Choose a key')
      // The button that was pressed disappears with the chooser, so the next look checks that the
      // focus has found a new place.
      await press('Cancel')
      await look('Keys again')
    }
  }
  // Covers 15 looks at each of 4 sizes in 2 states, 120 in all.
  expect(found).toEqual([])
  expect(journey.browser.complaints).toEqual([])
})
