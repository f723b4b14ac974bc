/*
 * Holds both body checks to tables of deviations. Each row lays its change over a body that is
 * otherwise valid, and names the exact message that the agent gets, or "accepted". As the checks
 * stop at the first broken rule, the message also shows which rule decided.
 */
import { describe, expect, it } from 'vitest'
import { aGrant } from '../test/records.ts'
import { aUseOf } from './test/ada-with-agents.ts'
import { assertUseRequest, assertUseResult } from './use-bodies.ts'

/** Returns what the agent is told, or "accepted". */
function answerTo(check: (body: unknown) => void, body: unknown): string {
  // A check that passes returns nothing, so a word stands for it. That lets one table hold
  // accepted and refused bodies alike.
  try {
    check(body)
    return 'accepted'
  } catch (error) {
    return (error as Error).message
  }
}

describe('a use', () => {
  // The change is spread last, so `grantId: undefined` replaces the valid id and reaches the id
  // check as a missing one.
  const answer = (over: object) => answerTo(assertUseRequest, aUseOf(aGrant(), over))

  // The key emoji takes two UTF-16 code units: 101 of them make 202 and break the limit of 200,
  // while 100 just fit. With two unknown fields, only the first is named. Null counts as absent
  // for the optional ids, but not for the destination.
  it.each([
    ['no other field', { note: 1, more: 2 }, 'unexpected field: note'],
    ['another version', { version: 2 }, 'version must be 1'],
    ['no grant', { grantId: undefined }, 'grantId must be an opaque id'],
    ['a run with a space', { runId: 'run 1' }, 'runId must be an opaque id'],
    ['a target that is too long', { targetId: 'a'.repeat(129) }, 'targetId must be an opaque id'],
    ['an empty trace', { traceId: '' }, 'traceId must be an opaque id'],
    ['a number as the approval', { approvalId: 1 }, 'approvalId must be an opaque id'],
    ['revision 0', { expectedRevision: 0 }, 'expectedRevision is invalid'],
    ['another operation', { operation: 'REVEAL' }, 'agents can only USE a credential'],
    ['another kind of target', { targetType: 'account' }, 'targetType is invalid'],
    ['no purpose', { purpose: '' }, 'purpose is invalid'],
    ['a list of purposes', { purpose: ['Read'] }, 'purpose is invalid'],
    ['a purpose of 202 code units', { purpose: '🔑'.repeat(101) }, 'purpose is invalid'],
    ['a purpose of 200 code units', { purpose: '🔑'.repeat(100) }, 'accepted'],
    ['no destination, said with null', { destination: null }, 'destination is invalid'],
    ['an address as its host', { destination: { type: 'host', value: 'https://x.example' } }, 'destination is invalid'],
    ['a host', { destination: { type: 'host', value: 'x.example' } }, 'accepted'],
    ['null for what is optional', { traceId: null, actorId: null, targetVaultId: null, approvalId: null }, 'accepted'],
  ])('with %s', (_about, over, expected) => {
    expect(answer(over)).toBe(expected)
  })

  // Without this check first, reading the fields of null or undefined would throw a TypeError in
  // place of an answer.
  it.each([null, [], 'text', undefined])('is never %j', (body) => {
    expect(answerTo(assertUseRequest, body)).toBe('body must be an object')
  })
})

describe('a result', () => {
  // The base is a failed use, because an error code is refused with any success. Rows that add
  // only a code can therefore pass.
  const answer = (over: object) => answerTo(assertUseResult, { version: 1, status: 'failed', ...over })

  // The refusals name the field and never repeat the sentence sent in it, so a secret in such a
  // text doesn't come back in the message.
  it.each([
    ['no code', {}, 'accepted'],
    ['a code', { errorCode: 'timeout' }, 'accepted'],
    ['null for what is optional', { errorCode: null, runtimeAdapterId: null, authorityRevision: null }, 'accepted'],
    ['a sentence in place of a code', { errorCode: 'hunter2 was wrong' }, 'errorCode is invalid'],
    ['a text about the failure', { error: 'hunter2 was wrong' }, 'unexpected field: error'],
    ['another status', { status: 'denied' }, 'status is invalid'],
    ['a code although it succeeded', { status: 'succeeded', errorCode: 'other' }, 'errorCode is only for a failed use'],
    ['an adapter with a space', { runtimeAdapterId: 'a b' }, 'runtimeAdapterId must be an opaque id'],
    ['an authority revision of 121 characters', { authorityRevision: 'a'.repeat(121) }, 'authorityRevision is invalid'],
    ['another version', { version: 2 }, 'version must be 1'],
  ])('with %s', (_about, over, expected) => {
    expect(answer(over)).toBe(expected)
  })
})
