/** What tests of the pages about Shield begin with. Each takes what is to be different. */
import type { BrowserSession, CloudTicket, ShieldCall, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import type { DecryptedItem, ItemPayload } from '@orvane-tavra/web-core'
import type { ShieldGateway } from '../model/shield-gateway.ts'
import type { ShieldSnapshot } from '../model/shield-snapshot.ts'

/**
 * The records are dated from this moment, and tests pass it on as `now`. With the real clock
 * instead, tickets would expire and calls would drop out of today as time goes by.
 */
export const NOW = Date.parse('2026-03-02T04:00:00.000Z')
/**
 * Takes an offset from `NOW` in milliseconds, negative for the past, and gives ISO text in UTC:
 * `at(-4 * MINUTE)` is 03:56 on the same day.
 */
export const at = (ms: number) => new Date(NOW + ms).toISOString()
export const MINUTE = 60_000
export const HOUR = 60 * MINUTE
export const DAY = 24 * HOUR

/**
 * `changes` comes last and replaces whole fields, so a `dailyCap` or `rules` given there has to be
 * complete. As it stands, the ticket has used $1.20 of $5.00, which is 24 percent.
 */
export const aTicket = (changes: Partial<ShieldTicket> = {}): ShieldTicket => ({
  id: 'ticket-opencode',
  app: 'opencode',
  rules: { openai: 'never', openrouter: 'never', anthropic: 'allowed' },
  items: { anthropic: 'anthropic-key' },
  dailyCap: { kind: 'usd', amount: 5 },
  spentToday: 1.2,
  expiresAt: at(6 * DAY),
  revokedAt: null,
  ...changes,
})

/** An agent elsewhere, which has used some of its ticket. */
export const aCloudTicket = (changes: Partial<CloudTicket> = {}): CloudTicket => ({
  id: 'ticket-away',
  app: 'cloud',
  kind: 'cloud',
  label: 'Nightly summaries',
  provider: 'openrouter',
  models: ['openai/gpt-5-nano', 'deepseek/deepseek-chat-v3.1'],
  rules: { openai: 'never', openrouter: 'allowed', anthropic: 'never' },
  items: { openrouter: 'openrouter-key' },
  dailyCap: { kind: 'usd', amount: 1 },
  lifetimeCap: { kind: 'usd', amount: 20 },
  spentToday: 0.42,
  spentTotal: 3.1,
  noPaidDefaultsConfirmed: true,
  suspended: null,
  relay: 'connected',
  endedEarly: false,
  expiresAt: at(6 * DAY),
  revokedAt: null,
  ...changes,
})

/**
 * A `null` in `changes` replaces the default like any other value, so `costUsd: null` makes a call
 * without a known cost.
 */
export const aCall = (changes: Partial<ShieldCall> = {}): ShieldCall => ({
  time: at(-4 * MINUTE),
  app: 'opencode',
  provider: 'anthropic',
  model: null,
  result: 'ok',
  costUsd: 0.4,
  ...changes,
})

/** An open vault with one connected app that has made one call. */
export const aSnapshot = (changes: Partial<ShieldSnapshot> = {}): ShieldSnapshot => ({
  available: true,
  status: { on: true, locked: false, accessOn: true, refusedSinceOff: 0 },
  apps: [aTicket()],
  activity: [aCall()],
  pending: [],
  providerKeys: { openai: null, openrouter: null, anthropic: 'anthropic-key' },
  detected: { opencode: 'found', codex: 'missing', 'orvane-code': 'missing', cline: 'missing' },
  ...changes,
})

/**
 * The record holds only its id, and the cast keeps TypeScript from objecting. Code that reads
 * another field of it gets `undefined` in a test.
 */
export const aKeyItem = (id: string, payload: ItemPayload = {}): DecryptedItem => ({
  record: { id } as DecryptedItem['record'],
  payload: {
    type: 'api_secret',
    title: 'Anthropic, work',
    endpoint: 'https://api.anthropic.com/v1/',
    secret: 'not-a-real-key-Q7xA',
    ...payload,
  },
})

export const aLogin = (id: string, payload: ItemPayload = {}): DecryptedItem => ({
  record: { id } as DecryptedItem['record'],
  payload: { type: 'login', ...payload },
})

/** An agent elsewhere that works in the browser. */
export const aBrowserSession = (changes: Partial<BrowserSession> = {}): BrowserSession => ({
  id: 'session',
  grantId: 'grant',
  site: 'shop.example',
  allowedHosts: ['shop.example'],
  expiresAt: at(HOUR),
  startedAt: at(-MINUTE),
  lastActiveAt: at(0),
  state: 'active',
  ...changes,
})

/** A desktop app that holds the snapshot, and refuses every change that the test doesn't bring. */
export function aGateway(snapshot = aSnapshot(), changes: Partial<ShieldGateway> = {}): ShieldGateway {
  // Being async, it gives a rejected promise instead of throwing at the call, so `await` and
  // `.catch` both meet the failure.
  const refuse = async () => {
    throw new Error("Shield couldn't do that.")
  }
  return {
    available: true,
    // The `!` only quiets TypeScript: a snapshot whose status is `null` still answers with `null`.
    status: async () => snapshot.status!,
    // Each read gives a new list, so sorting or emptying it leaves the snapshot as it was. `null`
    // turns into an empty list here and for `activity`, so a test about unknown apps has to give
    // the snapshot to the view directly.
    apps: async () => [...(snapshot.apps ?? [])],
    activity: async () => [...(snapshot.activity ?? [])],
    pending: async () => [...snapshot.pending],
    // Spreading `null` gives an empty object, so here too an unknown state doesn't come through as
    // `null`.
    providerKeys: async () => ({ ...snapshot.providerKeys }),
    detectApps: async () => snapshot.detected,
    previewConfig: refuse,
    connect: refuse,
    updateTicket: refuse,
    renew: refuse,
    revoke: refuse,
    disconnect: refuse,
    setProviderKey: refuse,
    setAccess: refuse,
    flowPolicy: refuse,
    setFlowPolicy: refuse,
    answer: refuse,
    unlock: refuse,
    ...changes,
  }
}
