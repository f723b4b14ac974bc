/*
 * Checks what the owner reads about a cloud ticket: its state, its facts, the note, the amounts
 * spent and the list of calls. Each case builds a ticket from shared sample records, changes a few
 * fields and compares the row that cloudTicketRow makes at a fixed time.
 */
import type { CloudTicket } from '@orvane-tavra/desktop-bridge'
import { expect, it } from 'vitest'
import { aCall, aCloudTicket, at, DAY, MINUTE, NOW } from '../test/shield-records.ts'
import { cloudTicketRow } from './cloud-ticket-row.ts'

/**
 * With no models, the facts end at the day, which keeps the expected texts short.
 */
const rowOf = (changes: Partial<CloudTicket>, { locked = false, activity = [aCall()] } = {}) =>
  cloudTicketRow(aCloudTicket({ models: [], ...changes }), { activity, now: NOW, locked })

// Several cases fix which state wins. A ticket both suspended and revoked reads as suspended, and
// one that ended early isn't called expired though its time is up. An unknown reason gets the
// overrun text.
it.each<[string, Partial<CloudTicket>, string, string, string]>([
  ['can be used', {}, 'Live', 'Connected to the relay · Expires 2026-03-08', ''],
  ['has lost the relay', { relay: 'offline' }, 'Live', 'Relay offline · Expires 2026-03-08', ''],
  ['was revoked yesterday', { revokedAt: at(-DAY) }, 'Revoked', 'Not connected · Ended 2026-03-01', ''],
  ['has run out', { expiresAt: at(0), relay: 'ended' }, 'Expired', 'Not connected · Ended 2026-03-02', ''],
  [
    'ended with the app',
    { expiresAt: at(0), relay: 'ended', endedEarly: true },
    'Ended',
    'Not connected',
    'Ended when',
  ],
  [
    'was stopped for its cost, and revoked',
    { suspended: 'cost_unknown', revokedAt: at(-DAY) },
    'Suspended',
    'Not connected',
    "couldn't read what OpenRouter charged",
  ],
  [
    'was stopped for a reason of later days',
    { suspended: 'odd' as 'overrun' },
    'Suspended',
    'Not connected',
    'charged more than tavra had reserved',
  ],
])('says of a ticket that %s how it stands, and no day that isn’t known', (_what, changes, label, facts, note) => {
  const row = rowOf(changes)
  expect([row.stateLabel, row.facts.join(' · ')]).toEqual([label, facts])
  expect(row.note).toContain(note)
  // The line above passes for any note when none is expected, so this one makes sure that there is
  // none.
  expect(Boolean(row.note)).toBe(Boolean(note))
})

it('calls no ticket connected that a lock has paused', () => {
  expect(rowOf({}, { locked: true }).facts[0]).toBe('Not connected')
})

// An amount below a cent shows as <$0.01 rather than zero, and 25 of 20 dollars would be 125%,
// which is cut to 100.
it.each([
  [0.004, 0, '<$0.01 of $1.00 today', '$0.00 of $20.00 in total', 0],
  [0, 25, '$0.00 of $1.00 today', '$25.00 of $20.00 in total', 100],
])('counts $%d today and $%d in all', (spentToday, spentTotal, today, inTotal, totalPct) => {
  expect(rowOf({ spentToday, spentTotal })).toMatchObject({ today, inTotal, totalPct })
})

it('lists the ticket’s 20 latest calls', () => {
  const activity = Array.from({ length: 25 }, (_, place) =>
    aCall({ ticketId: 'ticket-away', time: at(place * MINUTE), result: 'overrun', costUsd: null }),
  )
  // The calls are given oldest first, minutes 0 to 24, behind one of another ticket. Minute 24
  // must lead the list, and the other ticket's call must be gone.
  const { calls } = rowOf({}, { activity: [aCall({ ticketId: 'another' }), ...activity] })
  expect(calls).toHaveLength(20)
  expect(calls[0]).toMatchObject({ time: '04:24', result: 'OVER RESERVE', cost: '—' })
})
