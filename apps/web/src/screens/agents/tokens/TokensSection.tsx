/*
 * Lists the tokens of agents in a table and lets the owner revoke those that are active. The list,
 * the current time and the failure flag come from the caller, and useLongList decides how many
 * rows are drawn. Each row works out its status from its token and that time. A revocation runs
 * through the shared actions under the token's id, and the same id, read back as the busy one,
 * disables the button of that row. Nothing here takes a token off the list: a changed row has to
 * come in through the props.
 */
import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import type { AgentActions } from '../console/agent-data.ts'
import type { AgentTokens } from '../console/use-agent-tokens.ts'
import { AgentName } from '../identities/AgentName.tsx'
import { credentialStatus, installLabel, TOKEN_STATUS_LABELS } from '../identities/agent-tokens.ts'
import { relativeTime } from './relative-time.ts'

interface TokensSectionProps {
  /**
   * A failure and a filled list can occur together. Then the banner says that the list may be out
   * of date, and the rows stay. The text for an empty list appears only without a failure, since
   * after one it isn't known whether there are tokens.
   */
  tokens: Pick<AgentTokens, 'list' | 'now' | 'hasFailed' | 'refresh'>
  calls: Pick<AgentCalls, 'revokeAgentCredential'>
  actions: AgentActions
}

export function TokensSection({ tokens, calls, actions }: TokensSectionProps) {
  const { list, now, hasFailed, refresh } = tokens
  // Only the rows are cut to the shown part. Whether there is a table at all is decided by the
  // full list.
  const { shown, showMore } = useLongList(list)
  return (
    <section className="group">
      <header>
        <h2>Tokens</h2>
        <p className="note">
          Each token lets one connected agent reach your vault through Orvane Tavra. Revoking a token cuts that agent
          off straight away.
        </p>
      </header>
      {hasFailed && (
        <div className="banner banner-danger" role="alert">
          <p>
            <b>We couldn’t load your tokens</b>
            <br />
            {list.length > 0 && 'This list may be out of date. '}Your agents’ access, approvals and audit log are not
            affected.
          </p>
          <button type="button" className="button" onClick={refresh}>
            Try again
          </button>
        </div>
      )}
      {list.length === 0 && !hasFailed && <p className="empty">No agent tokens yet.</p>}
      {list.length > 0 && (
        <>
          <table className="card tokens" aria-label="Agent tokens">
            <thead>
              <tr>
                <th>Agent</th>
                <th>Connection</th>
                <th>Expires</th>
                <th>Last used</th>
                <th>Status</th>
                <td />
              </tr>
            </thead>
            <tbody>
              {shown.map((token) => (
                <TokenRow
                  key={token.credentialId}
                  token={token}
                  now={now}
                  isBusy={actions.busy === token.credentialId}
                  onRevoke={() =>
                    actions.run(
                      token.credentialId,
                      () => calls.revokeAgentCredential(token.credentialId),
                      () => `Token revoked for ${token.agentId}`,
                    )
                  }
                />
              ))}
            </tbody>
          </table>
          {showMore}
          <p className="note">Every token is listed, active or not. The count on the tab shows active tokens only.</p>
        </>
      )}
    </section>
  )
}

interface TokenRowProps {
  token: AgentCredentialRecord
  /**
   * Handed down instead of read from the clock in each row, so that all rows are judged at the
   * same moment.
   */
  now: number
  isBusy: boolean
  onRevoke: () => void
}

function TokenRow({ token, now, isBusy, onRevoke }: TokenRowProps) {
  // The time is part of the question, so the status is worked out here and not simply read from
  // the token's own field. The class, the tag, the expiry text and the button all follow from this
  // one value.
  const status = credentialStatus(token, now)
  // A status without a label is shown by its raw name, so the cell is never blank for it.
  const statusLabel = TOKEN_STATUS_LABELS[status] ?? status
  // Only an active token shows when it expires, for example "in 29 days", and has a button. For
  // others the expiry column repeats the status, because a time would suggest that the token still
  // works.
  const isActive = status === 'active'
  return (
    <tr className={isActive ? undefined : 'gone'}>
      <td>
        <AgentName agentId={token.agentId} />
      </td>
      <td>
        <q dir="auto">{installLabel(token)}</q>
      </td>
      <td className="token-expires">{isActive ? relativeTime(token.expiresAt, now) : statusLabel}</td>
      <td className="token-used">{token.lastUsedAt ? relativeTime(token.lastUsedAt, now) : 'Never'}</td>
      <td className="token-status">
        <span className={isActive ? 'tag tag-ok' : 'tag'}>{statusLabel}</span>
      </td>
      <td className="token-end">
        {isActive && (
          <button
            type="button"
            className="button"
            aria-label={`Revoke token for ${token.agentId}`}
            disabled={isBusy}
            onClick={onRevoke}
          >
            {isBusy ? 'Revoking…' : 'Revoke'}
          </button>
        )}
      </td>
    </tr>
  )
}
