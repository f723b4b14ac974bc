/*
 * Draws the grants as a table and lets the owner revoke the active ones. The grants are sorted,
 * cut to the part that the long list shows, and matched with the waiting approvals for their
 * status. A press on a button hands the revocation to `actions.run` under the grant's id, and the
 * row is busy while `actions.busy` holds that id. The table changes only when new `data` or a new
 * `now` comes in; the revocation itself returns just a text to tell.
 */
import type { AgentGrantView } from '@orvane-tavra/web-core/records'
import { useMemo } from 'react'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { inTime, SOON_MS } from '../../../lib/in-time.ts'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import type { AgentActions, AgentData } from '../console/agent-data.ts'
import { ExposureLine } from '../exposure/ExposureLine.tsx'
import { grantState, hasAccess } from '../grants/grant-state.ts'
import { awaitingGrants, grantStatus } from '../grants/grant-status.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { GrantFacts } from './GrantFacts.tsx'

interface AccessMapSectionProps {
  data: Pick<AgentData, 'grants' | 'approvals'>
  targets: AgentTargets
  calls: Pick<AgentCalls, 'revokeAgentGrant' | 'listAgentGrantsWithBindings'>
  actions: AgentActions
  /** The time at which the grants are judged. */
  now: number
}

/** Every grant of the account, also those that have ended. These come last: an app gets new ones almost daily. */
export function AccessMapSection({ data, targets, calls, actions, now }: AccessMapSectionProps) {
  // Active grants count as 0 and ended ones as 1, so the difference sorts by that alone. The sort
  // is stable and makes a copy: ended A, active B, active C become B, C, A, and the list in `data`
  // keeps its order.
  const grants = useMemo(() => {
    const hasEnded = (grant: AgentGrantView) => Number(grantState(grant, now) !== 'active')
    return data.grants.toSorted((one, other) => hasEnded(one) - hasEnded(other))
  }, [data.grants, now])
  const { shown, showMore } = useLongList(grants, 50)
  const awaiting = awaitingGrants(data.approvals)

  /** Returns what there is to tell: the agent may have asked twice, and have the same access by another grant. */
  async function revoke({ id, agentId, target }: AgentGrantView): Promise<string> {
    // If this fails, the error goes to `actions.run` and no success is told. A failure of the list
    // read after it is swallowed, because the grant is revoked by then.
    await calls.revokeAgentGrant(id)
    // The owner may have given it elsewhere since this page was read.
    const newest = await inTime(calls.listAgentGrantsWithBindings(), SOON_MS).catch(() => null)
    // Without a newer list, the page's own grants have to do. There the revoked grant still looks
    // active, so it is left out by its id; otherwise it would count as the agent's other access.
    const others = (newest?.records ?? data.grants).filter((grant) => grant.id !== id)
    const done = `Access revoked for ${agentId}`
    if (!hasAccess(others, { agentId, target }, targets, now)) return done
    return `${done}. It still has other access to ${target.type === 'vault' ? 'this vault' : targets.label(target)}.`
  }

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
              // The status decides three things in the row: its text, whether it is drawn as gone,
              // and whether it has a button. An ended grant offers nothing to revoke.
              const { isActive, isAwaiting, text } = grantStatus(grant, awaiting, now)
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
                            () => revoke(grant),
                            (news) => news,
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
  name: string
  isBusy: boolean
  onRevoke: () => void
}

/**
 * The label names the agent and the item, since a page full of buttons that all say "Revoke" can't
 * be told apart by ear. While busy the button is disabled, so a second press can't send the
 * revocation again.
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
