/*
 * Pins the sentences and tones that keyRows builds for Anthropic, with variations on three base
 * tickets: two apps here that use the key 'new', and one cloud ticket that still holds 'former'.
 * Each case goes through rowsOf, which fills in a vault with both keys and 'new' as the assigned
 * one. The assertions read row 0, which is Anthropic because keyRows sorts by provider name.
 */
import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { aKeyItem, aTicket, at, DAY, NOW } from '../test/shield-records.ts'
import { keyRows } from './key-rows.ts'

const items = ['new', 'former'].map((id) => aKeyItem(id))
const opencode = aTicket({ rules: { anthropic: 'allowed' }, items: { anthropic: 'new' } })
const codex = aTicket({ ...opencode, id: 'ticket-codex', app: 'codex' })
/**
 * The spread comes first, so the ticket's items, label and relay are those set here. Holding
 * 'former' while 'new' is assigned makes it an agent with the previous key.
 */
const cloud = {
  ...aTicket({ id: 'cloud', app: 'cloud', kind: 'cloud', rules: { anthropic: 'allowed' } }),
  items: { anthropic: 'former' },
  label: 'Nightly summaries',
  relay: 'live',
}
const STILL_USES =
  "Not used by any app yet. Cloud ticket 'Nightly summaries' still uses your previous Anthropic key until it ends or is revoked"

/**
 * The options come last, so a test can replace the assigned keys or empty the vault.
 */
const rowsOf = (tickets: ShieldTicket[], options = {}) =>
  keyRows({ available: true, providerKeys: { anthropic: 'new' }, items, tickets, now: NOW, ...options })

it('has a row for each provider by name, and tells a missing key from one that only wasn’t chosen', () => {
  const rows = rowsOf([], { providerKeys: { anthropic: 'new' } })
  expect(rows.map(({ name, key, tone }) => [name, key?.id, tone])).toEqual([
    ['Anthropic', 'new', 'ok'],
    ['OpenAI', undefined, 'danger'],
    ['OpenRouter', undefined, 'danger'],
  ])
  // Nothing is assigned here, but the vault still holds Anthropic keys, so the tone is neutral and
  // not danger.
  expect(rowsOf([], { providerKeys: {} })[0]).toMatchObject({ key: undefined, tone: 'neutral', missing: 'No key yet.' })
})

// An ended ticket gives "now" and not "yet", since it shows that the key was in use before.
it.each<[string, ShieldTicket[], string]>([
  ['apps that use it', [opencode, codex], 'Used by OpenCode and Codex'],
  ['an app with another key', [{ ...opencode, items: { anthropic: 'former' } }], 'Not used by any app yet'],
  ['an app that may not', [{ ...opencode, rules: { anthropic: 'never' } }], 'Not used by any app yet'],
  ['an app whose access has ended', [{ ...opencode, expiresAt: at(0) }], 'Not used by any app now'],
  ['an agent elsewhere with the former key', [cloud], STILL_USES],
  [
    'such an agent without a name',
    [{ ...cloud, label: '' } as ShieldTicket],
    STILL_USES.replace(/Nightly \w+/, 'Untitled'),
  ],
  [
    'such an agent with this key',
    [{ ...cloud, items: { anthropic: 'new' } }],
    "Not used by any app yet. Cloud ticket 'Nightly summaries' uses it",
  ],
  ['such an agent that has gone', [{ ...cloud, relay: 'ended' } as ShieldTicket], 'Not used by any app yet'],
  ['such an agent that was stopped', [{ ...cloud, revokedAt: at(-DAY) }], 'Not used by any app yet'],
])('says of a key who uses it: %s', (_who, tickets, usedBy) => {
  expect(rowsOf(tickets)[0]!.usedBy).toBe(usedBy)
})

it.each([
  [[opencode], 'OpenCode is allowed'],
  [[opencode, codex], 'OpenCode and Codex are allowed'],
])('says whose calls fail without a key', (tickets, who) => {
  // The ticket still names 'new', but with an empty vault there is no such key, so it counts as
  // allowed and not as a user.
  const [row] = rowsOf(tickets, { items: [] })
  expect(row!.missing).toBe(`No key yet. ${who} to use Anthropic, but those calls fail until you add one.`)
  expect(row!.usedBy).toBe('Not used by any app yet')
})
