import type { AgentApprovalView } from '@orvane-tavra/web-core/records'
import { Fragment } from 'react'
import { plainText } from '../../../lib/plain-text.ts'

interface ShareSummary {
  recipientUserId?: string
  expectedRecipientKeyId?: string
}

interface EditSummary {
  /** The names of the changed fields. */
  fields?: string[]
  /** The new values of those that aren't secret. */
  publicValues?: Record<string, string>
}

/** What a share or an edit would do. The server has checked the form of the summary, and a use needs none. */
export function ApprovalInputSummary({
  approval,
}: {
  approval: Pick<AgentApprovalView, 'operation' | 'inputSummary'>
}) {
  if (approval.operation === 'SHARE') {
    const { recipientUserId, expectedRecipientKeyId } = approval.inputSummary as ShareSummary
    return (
      <p>
        Share with <b>{recipientUserId}</b> · fingerprint <code>{expectedRecipientKeyId}</code>
      </p>
    )
  }
  if (approval.operation !== 'EDIT') return null
  const { fields = [], publicValues = {} } = approval.inputSummary as EditSummary
  return (
    <p className="changes">
      Changes{' '}
      {fields.map((field, index) => (
        <Fragment key={field}>
          {index > 0 && ', '}
          <b>{field}</b>
          {Object.hasOwn(publicValues, field) ? (
            <>
              {' → '}
              <code dir="auto">{plainText(publicValues[field]!)}</code>
            </>
          ) : (
            ' (secret value hidden)'
          )}
        </Fragment>
      ))}
    </p>
  )
}
