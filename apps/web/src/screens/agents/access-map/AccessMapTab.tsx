/*
 * Draws the account's grants as a table and lets the owner revoke those that still run. The
 * pending approvals are first reduced to a set of grant ids. Each row then asks `grantStatus` for
 * its state, passing whether its id is in that set and the shared `now`. That result decides the
 * text, the warning tag, the dimmed row and whether there is a revoke button. A revocation goes
 * through `actions.run`, whose `busy` id marks the row it belongs to.
 */
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import type { AgentActions, AgentData } from '../agent-data.ts'
import type { AgentTargets } from '../agent-targets.tsx'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { GrantFacts } from './GrantFacts.tsx'
import { grantStatus } from './grant-status.ts'

interface AccessMapTabProps {
  data: Pick<AgentData, 'grants' | 'approvals'>
  targets: AgentTargets
  calls: Pick<AgentCalls, 'revokeAgentGrant'>
  actions: AgentActions
  /** The time at which the grants are judged. */
  now: number
}

/** Every grant of the account, also those that have ended. */
export function AccessMapTab({ data, targets, calls, actions, now }: AccessMapTabProps) {
  // Only `shown` is drawn as rows. The check for an empty table reads `data.grants` itself, so it
  // doesn't depend on how many rows are shown.
  const { shown, showMore } = useLongList(data.grants, 50)
  // Answered approvals must drop out here, or their grants would keep saying "Awaiting you".
  const waiting = data.approvals.filter(({ status }) => status === 'pending')
  // Built once per render, so a row needs one lookup instead of a search through the approvals.
  // Two pending approvals of one grant count as one.
  const waitingGrants = new Set(waiting.map(({ grantId }) => grantId))
  return (
    <section className="group" {...useKeptFocus<HTMLElement>()}>
      <h2>Who has access</h2>
      {data.grants.length === 0 ? (
        <p className="empty">No agent access to map yet.</p>
      ) : (
        <table className="card grants" aria-label="Agent grants">
          <thead>
            <tr>
              <th>Agent</th>
              <th>Item</th>
              <th>Can</th>
              <th>Uses</th>
              <th>Status</th>
              <th>
                <span className="unseen">Actions</span>
              </th>
            </tr>
          </thead>
          <tbody>
            {shown.map((grant) => {
              const { id, agentId, target } = grant
              // An active grant whose id is in the set gets the text "Awaiting you" and the
              // warning tag. A grant that isn't active ignores the set.
              const { isActive, isAwaiting, text } = grantStatus(grant, waitingGrants.has(id), now)
              return (
                <tr key={id} className={isActive ? undefined : 'gone'}>
                  <GrantFacts grant={grant} targets={targets} isAwaiting={isAwaiting} status={text} />
                  <td className="grant-end">
                    {isActive && (
                      <RevokeButton
                        name={`${agentId} on ${targets.label(target)}`}
                        isBusy={actions.busy === id}
                        onRevoke={() =>
                          actions.run(
                            id,
                            () => calls.revokeAgentGrant(id),
                            () => `Access revoked for ${agentId}`,
                          )
                        }
                      />
                    )}
                  </td>
                  <td>
                    <ExposureLine grant={grant} now={now} />
                  </td>
                </tr>
              )
            })}
          </tbody>
        </table>
      )}
      {showMore}
    </section>
  )
}

interface RevokeButtonProps {
  /**
   * Names the agent and the item, because a screen reader would otherwise hear the same "Revoke"
   * on each row.
   */
  name: string
  isBusy: boolean
  onRevoke: () => void
}

/**
 * Being busy disables the button, so a second click can't start the same revocation again.
 */
function RevokeButton({ name, isBusy, onRevoke }: RevokeButtonProps) {
  return (
    <button
      type="button"
      className="button"
      aria-label={`Revoke ${name}`}
      disabled={isBusy}
      aria-busy={isBusy}
      onClick={onRevoke}
    >
      {isBusy ? 'Revoking…' : 'Revoke'}
    </button>
  )
}
