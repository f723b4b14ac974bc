/*
 * Checks what an owner is shown before approving an operation, and how an approval is tied to
 * exactly that operation. The tests follow the data in order: the input becomes a summary, the
 * summary becomes a digest, and the digest becomes part of a binding that an approval is compared
 * with. Expected digests are computed separately with Node's own hash or written out, so a change
 * of the canonical form shows up here.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import {
  type ApprovalBinding,
  approvalBinding,
  approvalInputDigest,
  approvalInputSummary,
  approvalMatchesBinding,
  createGrant,
  type Destination,
  editSecretValues,
  inputDigest,
  type VaultOperation,
} from './index.ts'

const destination: Destination = { type: 'host', value: 'api.example' }

// Each row gives the operation, its input, its destination and the whole expected summary. The
// comparison is exact, so a value that slips into a summary fails the row: the note of the share
// and the password of the edit must not appear. Missing or null texts become empty strings.
it.each<[string, VaultOperation, Record<string, unknown> | undefined, Destination | null, object]>([
  [
    'whom something is shared with',
    'SHARE',
    { recipientUserId: 'bea', note: 'hi' },
    null,
    { recipientUserId: 'bea', expectedRecipientKeyId: '' },
  ],
  [
    'which fields change, and the new values of the public ones',
    'EDIT',
    { patch: { title: 'Shop', password: 'secret', username: null } },
    null,
    { fields: ['password', 'title', 'username'], publicValues: { title: 'Shop', username: '' } },
  ],
  ['that nothing changes, when the patch is a list', 'EDIT', { patch: ['a'] }, null, { fields: [], publicValues: {} }],
  ['where a secret is used', 'USE', { patch: { title: 'Shop' } }, destination, { destination }],
  ['nothing of a use without a destination', 'USE', undefined, null, {}],
  ['nothing of a disclosure', 'REVEAL', { patch: { title: 'Shop' } }, destination, {}],
])('the owner reads %s', (_what, operation, input, sentTo, summary) => {
  expect(approvalInputSummary(operation, input, sentTo)).toEqual(summary)
})

it('the secret values of an edit are the texts in fields that nobody may read', () => {
  // Only `secret` and `password` survive: `title` is public, `notes` is empty and `totpSecret`
  // isn't a text. The values keep the order of the patch, unlike the sorted field names in a
  // summary.
  const patch = { secret: 'b', title: 'Shop', password: 'a', notes: '', totpSecret: null }
  expect(editSecretValues({ patch })).toEqual(['b', 'a'])
  expect(editSecretValues()).toEqual([])
})

describe('the digest of a summary', () => {
  it('is the SHA-256 of its canonical JSON, made at once or later', async () => {
    const summary = { recipientUserId: 'Zoë', expectedRecipientKeyId: 'k' }
    // The keys are sorted here though the summary lists them the other way round, and the ë stays
    // unescaped. Either difference would give another hash.
    const written = '{"expectedRecipientKeyId":"k","recipientUserId":"Zoë"}'
    const digest = `sha256:${createHash('sha256').update(written).digest('hex')}`
    expect(inputDigest(summary)).toBe(digest)
    expect(await approvalInputDigest(summary)).toBe(digest)
  })

  it('of an empty summary is that of an empty object', () => {
    // A disclosure has an empty summary, yet its binding still needs a digest, because a binding
    // without one matches nothing.
    expect(inputDigest({})).toBe('sha256:44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a')
  })
})

describe('an approval', () => {
  const grant = createGrant({
    id: 'grant-1',
    ownerUserId: 'ada',
    agentId: 'bot',
    target: { type: 'vault', id: 'vault-1' },
    operations: ['USE', 'EDIT'],
    purpose: 'Read the invoices',
  })
  const context = {
    actorId: 'companion',
    initiatingUserId: 'ada',
    agentId: 'bot',
    runId: 'run-1',
    traceId: 'trace-1',
    scope: { type: 'connection', id: 'connection-1' },
  }
  const target = { type: 'item', id: 'login-1', vaultId: 'vault-1' } as const
  // The stray spaces are deliberate: the binding below must hold the normalised purpose.
  const bound = { grant, context, target, purpose: ' Read the  invoices' }

  it('is bound to one operation of one run', async () => {
    const summary = { destination }
    expect(await approvalBinding({ ...bound, operation: 'USE', destination })).toEqual({
      grantId: 'grant-1',
      grantRevision: 1,
      ownerUserId: 'ada',
      agentId: 'bot',
      runId: 'run-1',
      operation: 'USE',
      targetType: 'item',
      targetId: 'login-1',
      purpose: 'Read the invoices',
      inputSummary: summary,
      inputDigest: inputDigest(summary),
    })
  })

  it('is the same for two edits that differ only in a secret', async () => {
    const edit = (password: string) =>
      approvalBinding({ ...bound, operation: 'EDIT', input: { patch: { title: 'Shop', password } } })
    // The password's value never reaches the summary, only its field name, so both edits get the
    // same digest. An approval therefore can't tell which password was set.
    expect(await edit('one')).toEqual(await edit('other'))
  })

  it('covers the operation whatever its status and summary, and no other', async () => {
    const binding = await approvalBinding({ ...bound, operation: 'USE', destination })
    // The status and the emptied summary differ from the binding on purpose; the digest alone
    // stands for the input.
    const approval = { ...binding, status: 'denied', inputSummary: {} }
    expect(approvalMatchesBinding(approval, binding)).toBe(true)

    // Changes one field at a time and collects those whose change went unnoticed, so a failure
    // names the fields. A field added to the binding later is covered without touching this test.
    const compared = Object.keys(binding).filter((field) => field !== 'inputSummary') as (keyof ApprovalBinding)[]
    const unnoticed = compared.filter((field) => approvalMatchesBinding({ ...approval, [field]: 'other' }, binding))
    expect(unnoticed).toEqual([])
    expect(approvalMatchesBinding({ ...approval, grantRevision: 2 }, binding)).toBe(false)

    const { inputDigest: _, ...ofUnknownInput } = binding
    // Both sides lack the digest and are otherwise equal, so a plain comparison would find
    // undefined equal to undefined and accept them.
    expect(approvalMatchesBinding(ofUnknownInput, ofUnknownInput)).toBe(false)
    expect(approvalMatchesBinding(null, binding)).toBe(false)
    expect(approvalMatchesBinding(approval, null)).toBe(false)
  })

  // The two sides are equal in every row, so equality alone must not count as a match. The row
  // with only a digest gets past the check for a missing one and has to be refused by the
  // comparison of the other fields.
  it.each([
    ['nothing', null, null],
    ['empty records', {}, {}],
    ['records with nothing but an input', { inputDigest: 'sha256:' }, { inputDigest: 'sha256:' }],
    ['lists', [], []],
  ])('never covers %s', (_what, approval, binding) => {
    expect(approvalMatchesBinding(approval, binding)).toBe(false)
  })
})
