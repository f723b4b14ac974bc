import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { type SimpleIcon, siClaude, siCursor, siGooglegemini } from 'simple-icons'

const ICONS = new Map<string, SimpleIcon>([
  [AgentId.CLAUDE, siClaude],
  [AgentId.CLAUDE_DESKTOP, siClaude],
  [AgentId.CURSOR, siCursor],
  [AgentId.GEMINI, siGooglegemini],
])

/** Returns the agent's mark, drawn on a square of 24. Most agents have none. */
export function agentMark(agentId: string): { color: string; d: string } | null {
  const icon = ICONS.get(agentId)
  // Colour belongs to logins and sites.
  return icon ? { color: 'currentColor', d: icon.path } : null
}

interface AgentLogoProps {
  agentId: string
  size?: 'small' | 'large'
}

/** Decoration: the agent's mark, or the first letter of its id. */
export function AgentLogo({ agentId, size }: AgentLogoProps) {
  const mark = agentMark(agentId)
  return (
    <span className={size ? `tile tile-letter tile-${size}` : 'tile tile-letter'} aria-hidden="true">
      {mark ? (
        <svg className="agent-mark" viewBox="0 0 24 24" aria-hidden="true">
          <path fill={mark.color} d={mark.d} />
        </svg>
      ) : (
        [...agentId][0]?.toUpperCase() || '?'
      )}
    </span>
  )
}
