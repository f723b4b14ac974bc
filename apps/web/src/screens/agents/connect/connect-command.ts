/**
 * How an AI agent is connected to the vault.
 *
 * A hosted agent, which runs at its provider, gets the address of the vault's MCP endpoint. A local agent is connected
 * through Agent Shield alone, the program that asks the owner on their computer.
 */
import { SHIELD_HOST_EXE, SHIELD_MCP_ARGS, SHIELD_RELEASED } from '@orvane-tavra/local-agents/agent-ids'

const SUPPORT_MAILBOX = import.meta.env?.VITE_SUPPORT_MAILBOX || 'support@orvanetavra.example'

export const SHIELD_WAITLIST_URL = `mailto:${SUPPORT_MAILBOX}?subject=Agent%20Shield%20pilot%20waitlist`

interface HostedMcpPlace {
  /** The page's own origin. */
  origin?: string
  /** The page is in the desktop window, whose own origin nobody else can reach. */
  desktop?: boolean
  serverChoice?: { mode: 'local' | 'remote'; url?: string | null } | null
}

/** Returns the address that a hosted agent connects to, or null where no hosted agent can reach the vault. */
export function hostedMcpUrl({ origin = '', desktop = false, serverChoice = null }: HostedMcpPlace = {}) {
  if (!desktop) return origin ? `${origin}/mcp` : null
  const server = serverChoice?.mode === 'remote' ? URL.parse(serverChoice.url ?? '') : null
  return server?.protocol === 'https:' ? `${server.origin}/mcp` : null
}

export interface ShieldAvailability {
  state: 'soon' | 'released'
  status: string
  title: string
  summary: string
  action: { label: string; section: 'shield' } | { label: string; href: string } | null
}

interface ShieldState {
  released?: boolean
  /** Shield's gateway for AI keys is running: the page is in the desktop app. */
  keysLive?: boolean
}

export function shieldAvailability({
  released = SHIELD_RELEASED,
  keysLive = false,
}: ShieldState = {}): ShieldAvailability {
  if (released) {
    return {
      state: 'released',
      status: 'Install Shield first',
      title: 'Install Shield, then connect your agent',
      summary: 'Agent Shield runs on your computer between your agent and your vault, and asks you before each use.',
      action: null,
    }
  }
  return {
    state: 'soon',
    status: 'Not available yet',
    title: "Local agents can't use your logins yet",
    ...(keysLive
      ? {
          summary:
            "Shield already looks after your AI keys. Local agents can't use your logins yet. When they can, it will ask you before each use.",
          action: { label: 'Open Shield', section: 'shield' },
        }
      : {
          summary:
            "Shield runs on your computer between your agent and your vault, and will ask you before each use. Local agents can't use your logins yet.",
          action: { label: 'Join the waitlist', href: SHIELD_WAITLIST_URL },
        }),
  }
}

/** Returns the entry for an agent's list of MCP servers, or null before the release. */
export function shieldServerConfig({ released = SHIELD_RELEASED }: Pick<ShieldState, 'released'> = {}) {
  return released ? { command: SHIELD_HOST_EXE, args: [...SHIELD_MCP_ARGS] } : null
}
