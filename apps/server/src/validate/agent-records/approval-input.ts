/**
 * What the owner reads about an operation before approving it.
 *
 * Each operation has its own summary, and none holds a secret: an edit names the fields that it changes, and shows new
 * values only of those that anybody may read. The digest is computed here again, so the owner can't be shown anything
 * but the input that the approval binds.
 */
import { inputDigest, isDestination, PUBLIC_EDIT_FIELDS, type VaultOperation } from '@orvane-tavra/agent-broker'
import {
  assertOpaqueId,
  isKeyId,
  isPlainObject,
  type PlainObject,
  rejectUnexpected,
  ValidationError,
} from '../checks.ts'
import { MAX_CENTS } from './grant-spend.ts'
import { assertSafeText, isWholeNumber } from './shared-forms.ts'

const EDITABLE_FIELDS = [...PUBLIC_EDIT_FIELDS, 'password', 'notes', 'totpSecret', 'secret']
const INTENT_HASH = /^[0-9a-f]{64}$/

export function assertApprovalInput(operation: VaultOperation, summary: unknown, digest: unknown): void {
  if (!isPlainObject(summary)) throw new ValidationError('inputSummary is required')
  if (operation === 'SHARE') assertShareSummary(summary)
  else if (operation === 'EDIT') assertEditSummary(summary)
  else if (operation === 'USE') assertUseSummary(summary)
  else rejectUnexpected(summary, [])
  if (digest !== inputDigest(summary)) throw new ValidationError('inputDigest does not match inputSummary')
}

function assertShareSummary(summary: PlainObject): void {
  rejectUnexpected(summary, ['recipientUserId', 'expectedRecipientKeyId'])
  assertOpaqueId(summary.recipientUserId, 'inputSummary.recipientUserId')
  if (!isKeyId(summary.expectedRecipientKeyId)) {
    throw new ValidationError('inputSummary.expectedRecipientKeyId must be a sharing key id')
  }
}

function assertEditSummary(summary: PlainObject): void {
  rejectUnexpected(summary, ['fields', 'publicValues'])
  const { fields, publicValues } = summary
  if (!isListOfFields(fields)) throw new ValidationError('inputSummary.fields is invalid')
  if (!fields.every((field, index) => index === 0 || fields[index - 1]! < field)) {
    throw new ValidationError('inputSummary.fields must be sorted and unique')
  }

  if (!isPlainObject(publicValues)) throw new ValidationError('inputSummary.publicValues is invalid')
  const shown = fields.filter((field) => PUBLIC_EDIT_FIELDS.includes(field))
  const named = Object.keys(publicValues)
  if (named.length !== shown.length || !named.every((field) => shown.includes(field))) {
    throw new ValidationError('inputSummary.publicValues must list exactly the public edited fields')
  }
  for (const field of named) assertSafeText(publicValues[field], `inputSummary.publicValues.${field}`)
}

function isListOfFields(value: unknown): value is string[] {
  return Array.isArray(value) && value.length > 0 && value.every((field) => EDITABLE_FIELDS.includes(field))
}

/** Only the server sends an intent's hash: it stands for a use that the agent has signed. */
function assertUseSummary(summary: PlainObject): void {
  const { intentHash, maxSpendCents, destination } = summary
  if (intentHash !== undefined) {
    rejectUnexpected(summary, ['intentHash', 'maxSpendCents', 'destination'])
    if (typeof intentHash !== 'string' || !INTENT_HASH.test(intentHash)) {
      throw new ValidationError('inputSummary.intentHash is invalid')
    }
    if (!isWholeNumber(maxSpendCents, 0, MAX_CENTS)) throw new ValidationError('inputSummary.maxSpendCents is invalid')
  } else {
    rejectUnexpected(summary, ['destination'])
  }
  if (destination !== undefined && !isDestination(destination)) {
    throw new ValidationError('inputSummary.destination is invalid')
  }
}
