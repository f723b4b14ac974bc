/*
 * Hands errors straight to `answerApiFailure`, with a bare object that has only a url and headers
 * in place of a request. The table shows that the same error is answered differently by path and
 * by the approval contract that the caller names. The last test gets its errors from a real SQLite
 * database, so it depends on no made-up error codes.
 */
import type { IncomingMessage } from 'node:http'
import { DatabaseSync } from 'node:sqlite'
import { expect, it } from 'vitest'
import { ChildGrantError } from '../agents/access/lineage/child-grants.ts'
import { anApproval } from '../agents/test/records.ts'
import { AccountCapRefusal } from '../agents/uses/caps/account-cap-refusal.ts'
import { ApprovalRequiredError, UseRefusal } from '../agents/uses/reservation/reserve-decided.ts'
import { SignedUseRefusal } from '../agents/uses/reservation/signed-use-refusal.ts'
import { answerApiFailure } from './api-failures.ts'

/**
 * The query string is there to show that a use is recognized by its path alone.
 */
const USE = '/api/agent/v1/use?trace=1'
const SIGNED_USE = '/api/agent/v2/use'
const RESERVE = '/api/agent/grants/grant-1/reserve'

const needsApproval = new ApprovalRequiredError('grant_per_use')
const refused = new UseRefusal('passport_never')
const approval = anApproval()

const forbidden = { error: 'forbidden' }
/**
 * Stands for every reason: neither 'passport_never' nor a missing approval shows in it. The signed
 * path gets this same body with version 1, while `SignedUseRefusal` is answered with version 2.
 */
const useRefused = { version: 1, error: 'use_refused', message: 'grant unavailable' }
const approvalRequired = { error: 'approval_required', reason: 'grant_per_use' }

// Each row holds a description, the error, the url, the contract header, and the expected status
// and body. Only contract '2' is told that an approval is required. With '1' or no header, the
// answer is the same as for any refused use.
it.each<[string, Error, string, string | undefined, number, object]>([
  ['a use that needs an approval', needsApproval, USE, undefined, 403, useRefused],
  ['a signed use that needs an approval', needsApproval, SIGNED_USE, undefined, 403, useRefused],
  ['an older call that needs an approval', needsApproval, RESERVE, undefined, 403, forbidden],
  ['a use of a caller that knows approvals', needsApproval, USE, '2', 403, approvalRequired],
  ['an older call of a caller that knows approvals', needsApproval, RESERVE, '2', 403, approvalRequired],
  ['a use of a caller that knows another contract', needsApproval, USE, '1', 403, useRefused],
  ['a refused use', refused, USE, '2', 403, useRefused],
  ['a refused older call', refused, RESERVE, '2', 403, forbidden],
  [
    'a paused agent',
    new AccountCapRefusal('agent_velocity_paused', 'receipt-1', approval),
    USE,
    '2',
    429,
    { version: 1, error: 'agent_velocity_paused', receiptId: 'receipt-1', status: 'awaiting_approval', approval },
  ],
  [
    'a use over the daily limit',
    new AccountCapRefusal('account_daily_spend_limit', 'receipt-1'),
    USE,
    '2',
    403,
    { version: 1, error: 'account_daily_spend_limit', receiptId: 'receipt-1' },
  ],
  [
    'a use without the signed intent that it needs',
    new SignedUseRefusal('signed_use_required'),
    USE,
    '2',
    403,
    { version: 2, error: 'signed_use_required' },
  ],
  [
    'more than an agent may hand on',
    new ChildGrantError('consent_required', 409),
    '/api/agent/v1/delegate',
    '2',
    409,
    { version: 1, error: 'consent_required' },
  ],
])('%s is answered as its caller understands it', (_about, error, url, contract, status, body) => {
  const headers = { 'x-orvane-tavra-approval-contract': contract }
  const answer = answerApiFailure(error, { url, headers } as unknown as IncomingMessage)
  expect([answer.status, JSON.parse(String(answer.body))]).toEqual([status, body])
})

it('says that the disk is full, so that nobody looks for a fault in their connection', () => {
  using database = new DatabaseSync(':memory:')
  // The schema and the table take one page each, so both allowed pages are in use. At SQLite's
  // default of 4096 bytes a page, the blob of 100000 bytes needs about 25 more and fails with
  // SQLITE_FULL.
  database.exec('CREATE TABLE notes (text TEXT); PRAGMA max_page_count = 2')
  // Gives undefined when the statement succeeds, and the test then fails on reading the answer's
  // body.
  const answerTo = (statement: string) => {
    try {
      database.exec(statement)
    } catch (error) {
      return answerApiFailure(error, { url: '/api/items/1', headers: {} } as unknown as IncomingMessage)
    }
  }
  const full = answerTo('INSERT INTO notes VALUES (zeroblob(100000))')!
  expect([full.status, JSON.parse(String(full.body))]).toEqual([
    500,
    { error: 'disk_full', message: 'The disk that your vault is on is full. Free some space there, then try again.' },
  ])
  // What else goes wrong in there is nobody's business.
  expect(JSON.parse(String(answerTo('INSERT INTO nothing VALUES (1)')!.body))).toEqual({ error: 'internal_error' })
})
