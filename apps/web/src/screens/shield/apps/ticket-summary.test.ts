/*
 * Checks the text of the summary card and the line for each provider. The cases go the way the
 * values do: a ticket gives a draft and a mode, and ticketSummary puts the two together.
 */
import { expect, it } from 'vitest'
import { vaultKeysByProvider } from '../pieces/vault-keys.ts'
import { aKeyItem, aTicket, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { draftOf } from './ticket-changes.ts'
import { ticketMode } from './ticket-mode.ts'
import { providerLines, ticketSummary } from './ticket-summary.ts'

// Two cases are locked and read 'EXPIRED'. The one with time left says that the lock ended it, and
// the one a day past its end says 'Ended 1 day ago'.
it.each([
  ['in force', {}, false, 'In 7 days', 'ISSUED', '$1.20 of $5.00'],
  ['that ran out', { expiresAt: at(-120 * MINUTE) }, false, 'Ended 2 hours ago', 'EXPIRED', '$1.20 of $5.00'],
  ['that a lock has ended', {}, true, 'Ended when tavra locked', 'EXPIRED', '$1.20 of $5.00'],
  ['that ran out before the lock', { expiresAt: at(-DAY) }, true, 'Ended 1 day ago', 'EXPIRED', '$1.20 of $5.00'],
  ['without an end', { expiresAt: null }, false, 'When you revoke it', 'ISSUED', '$1.20 of $5.00'],
  ['that was revoked', { revokedAt: at(-DAY) }, true, 'Revoked', 'REVOKED', '—'],
])('sums up a ticket %s', (_what, changes, locked, valid, stamp, spent) => {
  const ticket = aTicket(changes)
  // The summary isn't told about the lock itself, so the mode has to carry it.
  const mode = ticketMode(ticket, { locked, now: NOW })
  expect(ticketSummary(ticket, draftOf(ticket, {}, NOW), mode, NOW)).toEqual({
    to: 'Anthropic',
    never: 'OpenAI and OpenRouter',
    cap: '$5.00 a day',
    valid,
    stamp,
    spent,
  })
})

it('says which key each provider’s calls would use, and which would fail', () => {
  const ticket = aTicket({ rules: { openai: 'allowed', anthropic: 'allowed' } })
  const lines = providerLines(draftOf(ticket, {}, NOW), vaultKeysByProvider([aKeyItem('key')]))
  // The lines keep the order of SHIELD_PROVIDERS, unlike the sorted names in the summary. The one
  // key given belongs to Anthropic, and its title appears in the text.
  expect(lines.map(({ id, rule, key, fails }) => [id, rule, key, fails])).toEqual([
    ['openrouter', 'never', 'No key yet', false],
    ['openai', 'allowed', 'No key yet, so calls will fail. Add one in Keys.', true],
    ['anthropic', 'allowed', 'Uses Anthropic, work from your vault', false],
  ])
})
