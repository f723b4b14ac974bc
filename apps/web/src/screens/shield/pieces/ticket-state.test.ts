/*
 * Checks which state wins when several are true of one ticket. The upper rows also carry facts
 * that would give a later state, so a changed order of the checks fails here.
 */
import { expect, it } from 'vitest'
import { aTicket, at, NOW } from '../test/shield-records.ts'
import { ticketState } from './ticket-state.ts'

const warnings = [{ kind: 'env', name: 'OPENAI_API_KEY' } as const]
const used = { spentToday: 200, dailyCap: { kind: 'requests', amount: 200 } as const }

// An end equal to now has already expired, and spending equal to the cap has already reached it.
it.each([
  ['revoked', 'revoked and past its end', { revokedAt: at(-9), expiresAt: at(-1), warnings }, true],
  ['expired', 'at its end', { expiresAt: at(0), warnings }, true],
  ['warning', 'able to skip Shield while locked', { warnings, ...used }, true],
  ['hold', 'at its cap while locked', used, true],
  ['limit', 'at its cap', used, false],
  ['active', 'without an end', { expiresAt: null }, false],
])('says "%s" of an app that is %s', (state, _about, changes, locked) => {
  expect(ticketState(aTicket(changes), { locked, now: NOW })).toBe(state)
})
