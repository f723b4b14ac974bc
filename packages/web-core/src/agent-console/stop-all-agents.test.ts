/*
 * Runs stopAllAgents against mocked server calls along its two paths: one call that stops
 * everything, or, after a 404, single calls for the loaded grants and approvals. Marking items for
 * rotation comes after either path, so a refusal with another status must prevent it. The cases
 * check both the result and the calls that were made.
 */
import { expect, it, vi } from 'vitest'
import type { TouchedItem } from '../secret-rotation/index.ts'
import { stopAllAgents, type WhatToStop } from './stop-all-agents.ts'

/**
 * The status sits on the error itself, where stopOnServer looks for 404.
 */
const refusal = (status: number, message = 'refused') => Object.assign(new Error(message), { status })

const callsWith = (stop: () => Promise<object>) => ({
  stopAllAgents: vi.fn(stop),
  revokeAgentGrant: vi.fn(async () => {}),
  decideAgentApproval: vi.fn(async () => {}),
})

/**
 * A revoked grant and an approved approval are mixed in to show that the one-by-one path passes
 * over them.
 */
const loaded: WhatToStop = {
  grants: [
    { id: 'grant-1', status: 'active' },
    { id: 'grant-2', status: 'revoked' },
    { id: 'grant-3', status: 'active' },
  ],
  approvals: [
    { id: 'approval-1', status: 'approved' },
    { id: 'approval-2', status: 'pending' },
    { id: 'approval-3', status: 'pending' },
  ],
}
const touched = [{ itemId: 'bank' }, { itemId: 'mail' }] as TouchedItem[]

it('leaves everything to a server that can stop all agents', async () => {
  const calls = callsWith(async () => ({ version: 1, revoked: 7, denied: 2, credentials: 3 }))
  expect(await stopAllAgents(calls, loaded)).toEqual({
    revoked: 7,
    denied: 2,
    credentials: 3,
    serverStopped: true,
    flagged: 0,
    failures: [],
  })
  expect(calls.revokeAgentGrant).not.toHaveBeenCalled()
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
})

it.each([401, 500])('does nothing else when the server refuses with status %d', async (status) => {
  const calls = callsWith(() => Promise.reject(refusal(status)))
  const flagForRotation = vi.fn()
  // Touched items and a flagging function are given, so it is the server's error alone that keeps
  // the marking from starting.
  await expect(stopAllAgents(calls, { ...loaded, touched, flagForRotation })).rejects.toThrow('refused')
  expect(calls.revokeAgentGrant).not.toHaveBeenCalled()
  expect(calls.decideAgentApproval).not.toHaveBeenCalled()
  expect(flagForRotation).not.toHaveBeenCalled()
})

it('stops what was loaded one by one where the server has no such call, whatever fails', async () => {
  const calls = callsWith(() => Promise.reject(refusal(404)))
  // The first call of each kind fails. Grant-3 and approval-3 must still be tried, which gives one
  // success and one failure apiece.
  calls.revokeAgentGrant.mockRejectedValueOnce(new Error('offline'))
  calls.decideAgentApproval.mockRejectedValueOnce(new Error('late'))
  const expected = {
    revoked: 1,
    denied: 1,
    flagged: 0,
    failures: [
      { kind: 'grant', id: 'grant-1', message: 'offline' },
      { kind: 'approval', id: 'approval-2', message: 'late' },
    ],
  }
  expect(await stopAllAgents(calls, loaded)).toEqual(expected)
  expect(calls.revokeAgentGrant.mock.calls).toEqual([['grant-1'], ['grant-3']])
  expect(calls.decideAgentApproval.mock.calls).toEqual([
    ['approval-2', 'deny'],
    ['approval-3', 'deny'],
  ])
})

it.each([
  [
    'some items can’t be flagged',
    async () => ({ flagged: ['bank'], skipped: [{ itemId: 'mail', reason: 'changed_elsewhere' }] }),
    1,
    [['mail', 'changed_elsewhere']],
  ],
  [
    'flagging fails',
    () => Promise.reject(new Error('vault is locked')),
    0,
    [
      ['bank', 'vault is locked'],
      ['mail', 'vault is locked'],
    ],
  ],
  [
    'flagging fails without a reason',
    () => {
      // Throws before any promise exists. The call sits inside the try of flagAll, so this is
      // caught like a rejection, and undefined carries no message, hence the fallback.
      throw undefined
    },
    0,
    [
      ['bank', 'could not flag item'],
      ['mail', 'could not flag item'],
    ],
  ],
])('reports it when %s', async (_case, flagForRotation, flagged, failures) => {
  // An empty answer still counts as the server having stopped everything, with zero for each
  // count.
  const result = await stopAllAgents(
    callsWith(async () => ({})),
    { touched, flagForRotation },
  )
  expect(result).toMatchObject({ serverStopped: true, revoked: 0, credentials: 0, flagged })
  expect(result.failures).toEqual(failures.map(([id, message]) => ({ kind: 'rotation', id, message })))
})
