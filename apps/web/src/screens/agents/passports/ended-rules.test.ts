/*
 * Checks which passport rules have lost the grant behind them, and what becomes of those rules
 * when the user gives them up. The first tests compare two sets of rows against the grants at a
 * fixed time; the last one applies the result.
 */
import type { PassportMode, PassportRow } from '@orvane-tavra/passport-spec'
import { expect, it } from 'vitest'
import { aGrant, inHours, NOW } from '../test/agent-records.ts'
import { endedRules, withoutEnded } from './ended-rules.ts'

const row = (mode: PassportMode, targetId = 'rail', targetType: PassportRow['targetType'] = 'item'): PassportRow => ({
  targetType,
  targetId,
  operation: 'USE',
  mode,
})
/**
 * The purpose ties this grant to a passport rule. The "Top up" case below changes nothing else,
 * and the rule then counts as ended although the grant lives.
 */
const grant = aGrant({ purpose: 'Passport v1' })

it.each([
  ['lives', [grant], []],
  ['was revoked', [{ ...grant, status: 'revoked' as const }], ['rail']],
  ['is used up', [{ ...grant, usedCount: grant.maxUses }], ['rail']],
  ['has expired', [{ ...grant, expiresAt: inHours(-1) }], ['rail']],
  ['is gone', [], ['rail']],
  ['has ended while another one, which no rule made, lives', [{ ...grant, purpose: 'Top up' }], ['rail']],
])('finds the rule whose grant %s', (_about, grants, ended) => {
  expect(endedRules([row('allowed')], [row('ask')], grants, NOW).map(({ targetId }) => targetId)).toEqual(ended)
})

it('finds no rule that is new or that now refuses', () => {
  // There are no grants at all, yet neither rule is reported: one row goes from refusing to asking
  // and the other the opposite way.
  expect(endedRules([row('never'), row('ask', 'bank')], [row('ask'), row('never', 'bank')], [], NOW)).toEqual([])
})

it('refuses an item whose access has ended, and drops the rule for a vault', () => {
  const vault = row('ask', 'personal', 'vault')
  // Only rows named in the second list change, so the rule for bank comes through as it was.
  expect(withoutEnded([row('ask'), row('ask', 'bank'), vault], [row('ask'), vault])).toEqual([
    row('never'),
    row('ask', 'bank'),
  ])
})
