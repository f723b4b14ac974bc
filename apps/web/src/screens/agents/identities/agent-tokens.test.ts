/*
 * Checks what the owner sees of tokens and of the installs they belong to. The state of a token
 * comes from its stored status and its times against NOW, and installs are gathered from the token
 * list, which the labels and the choice of an install then build on.
 */
import { expect, it } from 'vitest'
import { AGENT, aToken, inHours, NOW } from '../test/agent-records.ts'
import { agentInstalls, approvalInstallLabel, credentialStatus, installLabel, pickInstall } from './agent-tokens.ts'

// Expiry is looked at before the overlap, so a token past both is expired and not replaced. A
// stored status other than active is shown as it is, whatever the times say.
it.each([
  ['works', {}, 'active'],
  ['ends at this moment', { expiresAt: inHours(0) }, 'expired'],
  ['was replaced, and whose overlap has passed', { overlapUntil: inHours(-1) }, 'replaced'],
  ['was replaced, and still overlaps', { overlapUntil: inHours(1) }, 'active'],
  ['was replaced, and has ended altogether', { overlapUntil: inHours(-1), expiresAt: inHours(-1) }, 'expired'],
  ['was revoked before it ended', { status: 'revoked', expiresAt: inHours(-1) }, 'revoked'],
  ['has no status', { status: undefined }, 'unknown'],
] as const)('shows the state of a token that %s', (_about, fields, status) => {
  expect(credentialStatus({ ...aToken(), ...fields }, NOW)).toBe(status)
})

/**
 * Its last seven characters in capitals, ABC1234, are what the labels below show in brackets.
 */
const agentUid = 'agt_000abc1234'

it.each([
  ['its label', { agentUid, label: 'Laptop' }, 'Laptop (ABC1234)'],
  ['its channel where it has no label', { agentUid, label: '', channel: 'mcp' }, 'mcp (ABC1234)'],
  ["its agent's id where it has neither", { agentId: AGENT }, AGENT],
  ['a label without signs that turn the words after it', { agentUid, label: '\u202eLaptop' }, 'Laptop (ABC1234)'],
  ['nothing where nothing is known', {}, ''],
] as const)('names an install by %s', (_about, token, label) => {
  expect(installLabel(token)).toBe(label)
})

// The second token has the id of the first and is skipped, so the label "Phone" stays. The last
// token belongs to another agent and adds no install.
it('lists each install of an agent once, by its first token', () => {
  const tokens = [
    aToken({ agentUid: 'agt_one0000001', label: 'Phone' }),
    aToken({ agentUid: 'agt_one0000001', label: 'Phone, before' }),
    aToken({ agentUid: 'agt_two0000002', label: 'Laptop' }),
    aToken({ agentUid: 'agt_other00003', agentId: 'cursor-orvane-tavra' }),
  ]
  const installs = agentInstalls(tokens, AGENT)
  expect(installs).toEqual([
    { agentUid: 'agt_one0000001', label: 'Phone (0000001)' },
    { agentUid: 'agt_two0000002', label: 'Laptop (0000002)' },
  ])

  // An install that is gone gives way to the first in the list, and an empty list gives null.
  expect(pickInstall(installs, 'agt_two0000002')).toBe('agt_two0000002')
  expect(pickInstall(installs, 'agt_gone0000004')).toBe('agt_one0000001')
  expect(pickInstall([], 'agt_two0000002')).toBeNull()

  // An approval is named differently: an unknown install keeps its own short id, since falling
  // back to the first would name the wrong one.
  expect(approvalInstallLabel(tokens, AGENT, 'agt_two0000002')).toBe('Laptop (0000002)')
  expect(approvalInstallLabel(tokens, AGENT, 'agt_gone0000004')).toBe('install 0000004')
  expect(approvalInstallLabel(tokens, AGENT)).toBeNull()
})
