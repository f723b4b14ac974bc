/*
 * Pins down which updates `assertGrantUpdateOnlyNarrows` lets through, and the message with which
 * it turns the others down. Each table row names a stored grant and the fields that change;
 * `update` lays the change over the stored grant and makes the call, so no database takes part.
 * The rows start from two shared grants, or from a copy with one field replaced where a case needs
 * another start.
 */
import type { AccessGrant } from '@orvane-tavra/agent-broker'
import { describe, expect, it } from 'vitest'
import { AccessDeniedError } from '../../../lib/refusals.ts'
import { aGrant } from '../../test/records.ts'
import { assertGrantUpdateOnlyNarrows } from './narrowing.ts'

/**
 * The amounts are the bounds that the rows below test closely: a daily limit of 501 is refused
 * against 500, and a budget of 899 is accepted against 900. Two operations and two hosts leave
 * room to remove, swap or reorder one.
 */
const limited = aGrant({
  operations: ['USE', 'EDIT'],
  expiresAt: '2027-03-01T00:00:00.000Z',
  allowedHosts: ['a.example.org', 'b.example.org'],
  dailySpendLimitCents: 500,
  missionBudgetCents: 900,
})
/**
 * The rows that set a first expiry or a first daily limit need a stored grant without one.
 */
const unlimited = aGrant()

/**
 * A key in `change` replaces the stored one even when its value is undefined, which is how a row
 * takes a field away. The cast admits values that the type forbids, such as a budget of null.
 */
const update = (stored: AccessGrant, change: object) =>
  assertGrantUpdateOnlyNarrows(stored, { ...stored, ...change } as AccessGrant)

describe('a stored grant', () => {
  // A missing limit counts as infinite, so even a first daily limit of 1,000,000,000 narrows. A
  // missing amount per use counts as 0, so writing 0 changes nothing. Operations may come in
  // another order, since each is only looked up among the stored ones.
  it.each<[string, AccessGrant, object]>([
    ['no change', limited, { revision: 2, updatedAt: '2027-02-01T00:00:00.000Z' }],
    ['its revocation', limited, { status: 'revoked' }],
    [
      'fewer operations, in another order',
      { ...limited, operations: ['USE', 'EDIT', 'SHARE'] },
      { operations: ['EDIT', 'USE'] },
    ],
    ['fewer uses', limited, { maxUses: 4 }],
    ['an earlier expiry', limited, { expiresAt: '2027-02-28T23:59:59.999Z' }],
    ['its first expiry', unlimited, { expiresAt: '2030-01-01T00:00:00.000Z' }],
    ['its first daily limit', unlimited, { dailySpendLimitCents: 1_000_000_000 }],
    ['a lower budget', limited, { missionBudgetCents: 899 }],
    ['an amount of 0 where there was none', unlimited, { spendPerUseCents: 0 }],
  ])('accepts %s', (_change, stored, change) => {
    expect(() => update(stored, change)).not.toThrow()
  })

  // The checks run in a fixed order and the first that fails throws, so each row breaks a single
  // rule and its message shows which one. The first row changes nothing: the stored status alone
  // is enough. A budget of null counts as infinite and is therefore above 900.
  it.each<[string, AccessGrant, object, string]>([
    ['anything after its revocation', { ...limited, status: 'revoked' }, {}, 'revoked grants are final'],
    ['another time of creation', limited, { createdAt: '2027-02-01T00:00:00.000Z' }, 'grant createdAt cannot change'],
    ['another agent', limited, { agentId: 'eve' }, 'grant agentId cannot change'],
    ['another purpose', limited, { purpose: 'Pay' }, 'grant purpose cannot change'],
    [
      'uses without asking',
      { ...limited, approvalMode: 'per_use' },
      { approvalMode: 'none' },
      'grant approvalMode cannot change',
    ],
    ['uses that must ask', limited, { approvalMode: 'per_use' }, 'grant approvalMode cannot change'],
    [
      'its hosts in another order',
      limited,
      { allowedHosts: ['b.example.org', 'a.example.org'] },
      'grant allowedHosts cannot change',
    ],
    ['no hosts any more', limited, { allowedHosts: undefined }, 'grant allowedHosts cannot change'],
    ['null where there was nothing', limited, { category: null }, 'grant category cannot change'],
    ['a parent', limited, { parentGrantId: 'grant-0' }, 'grant parentGrantId cannot change'],
    ['another amount', limited, { spendPerUseCents: 1 }, 'grant spend amount cannot change; create a new grant'],
    ['a higher daily limit', limited, { dailySpendLimitCents: 501 }, 'grant daily spend cap can only decrease'],
    [
      'no daily limit any more',
      limited,
      { dailySpendLimitCents: undefined },
      'grant daily spend cap can only decrease',
    ],
    ['a false where nothing was said about signing', limited, { signedUse: false }, 'grant signedUse cannot change'],
    ['no budget any more', limited, { missionBudgetCents: null }, 'grant lifetime budget can only decrease'],
    ['another item', limited, { target: { type: 'item', id: 'login-2' } }, 'grant target cannot change'],
    [
      'a vault with the id of the item',
      limited,
      { target: { type: 'vault', id: 'login-1' } },
      'grant target cannot change',
    ],
    [
      'one operation swapped for another',
      limited,
      { operations: ['USE', 'SHARE'] },
      'grant operations can only be removed',
    ],
    ['one more use', limited, { maxUses: 6 }, 'grant maxUses can only decrease'],
    ['a later expiry', limited, { expiresAt: '2027-03-01T00:00:01.000Z' }, 'grant expiry can only move earlier'],
    ['no expiry any more', limited, { expiresAt: null }, 'grant expiry can only move earlier'],
    ['an expiry that is no time', limited, { expiresAt: 'soon' }, 'grant expiry can only move earlier'],
  ])('refuses %s', (_change, stored, change, refusal) => {
    // Given an error object, `toThrow` compares the whole message; a string would also match a
    // part of it.
    expect(() => update(stored, change)).toThrow(new AccessDeniedError(refusal))
  })
})
