/*
 * Runs callView on one audit entry after another and compares the whole line the owner gets. Each
 * row names a status, a reason and a stored cost, then the result word and the dollars that must
 * come out. A reason with a word of its own wins over the status, so 'spend_cap_reached' gives
 * 'limit' at 429 and at 200 alike. The status decides for the other rows.
 */
import { expect, it } from 'vitest'
import type { AuditEntry } from '../../gateway/call-usage.ts'
import { callView } from './call-view.ts'

/**
 * The id and the tokens are here to be dropped: toEqual would fail if the view passed them on.
 */
const CALL = { app: 'codex', id: 'one', provider: 'openai', time: '2027-03-01T12:00:00.000Z', model: null, tokens: 7 }

// biome-ignore format: a table reads by its columns
it.each<[string, number, AuditEntry['reason'], number | null, string, number | null]>([
  // what happened                   status  reason                     cost           result             costUsd
  ['an answer',                      200, undefined,                  0.25,          'ok',              0.25],
  ['an answer of unknown cost',      200, undefined,                  null,          'ok',              null],
  ['an answer under a dollar cap',   200, 'spend_settled',            1_230_000_000, 'ok',              1.23],
  ['one whose cost isn’t known yet', 200, 'spend_unsettled',          5,             'ok',              null],
  ['a rule of its data',             403, 'flow_policy_denied',       null,          'blocked_flow',    null],
  ['another provider',               403, undefined,                  null,          'never',           null],
  ['a model without a price',        400, 'spend_unpriced',           null,          'unpriced',        null],
  ['no limit for the answer',        400, 'spend_needs_output_limit', null,          'no_output_limit', null],
  ['its cap',                        429, 'spend_cap_reached',        null,          'limit',           null],
  ['a call that went beyond its cap', 200, 'spend_cap_reached',       1_230_000_000, 'limit',           1.23],
  ['too many calls at once',         429, undefined,                  null,          'busy',            null],
  ['a token that has ended',         401, undefined,                  null,          'revoked',         null],
  ['AI access that is off',          423, undefined,                  null,          'locked',          null],
  ['a provider that is down',        502, undefined,                  null,          'provider_error',  null],
  ['a vault that can’t be read',     503, 'spend_settled',            0,             'not_sent',        0],
  ['a key that was deleted',         410, undefined,                  null,          'no_key',          null],
  ['a body that is too long',        413, undefined,                  null,          'refused',         null],
])('tells the owner of %s', (_what, status, reason, cost, result, costUsd) => {
  // The unit of the cost hangs on the reason. With 'spend_settled', 1_230_000_000 is in
  // nano-dollars and gives 1.23, while 0.25 without a reason is in dollars already and stays as it
  // is. 'spend_unsettled' gives null even though 5 is stored.
  const { time, app, provider, model } = CALL
  expect(callView({ ...CALL, status, reason, cost })).toEqual({ time, app, provider, model, result, costUsd })
})
