/*
 * Lists the notes on what the chosen app's earlier access means for the new connection, from data
 * that the question already holds. It shows nothing where there is nothing to tell.
 */
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import type { EarlierAccess } from './earlier-access.ts'

interface SharedAccessNotesProps {
  agent: { id: string; name: string }
  /** Absent when it couldn't be read. */
  earlier: EarlierAccess | undefined
}

/** What the connection gets, or loses, because the owner has had the same agent before. */
export function SharedAccessNotes({ agent: { id, name }, earlier }: SharedAccessNotesProps) {
  // The last two notes can appear together, as for a revoked agent with an unused grant.
  // `hasAccess` alone gives no note: a grant bound to an earlier install isn't shared.
  return (
    <>
      {id === AgentId.CLAUDE && <p className="note">Shares permissions with Claude Code on your computer.</p>}
      {!earlier && (
        <p className="banner banner-warn">
          <span>
            We couldn't check what {name} may do already. This connection also gets what you have given it yourself.
          </span>
        </p>
      )}
      {earlier?.isShared && (
        <p className="banner banner-warn">
          <span>This connection also gets the access that you have given {name} yourself.</span>
        </p>
      )}
      {earlier?.losesNeverRules && (
        <p className="banner banner-warn">
          <span>
            Your old Never rules for {name} don't apply to this connection. Set them again once it is connected.
          </span>
        </p>
      )}
    </>
  )
}
