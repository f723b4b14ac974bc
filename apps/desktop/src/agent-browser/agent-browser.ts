/**
 * The agent browser: an agent elsewhere works on a signed-in page on the owner's computer, and the owner decides.
 *
 * Everything is put together here, for one vault. It sees nothing of the vault but single logins, lent for one sign-in.
 */
import { generateTotp } from '@orvane-tavra/web-core/vault'
import type { LendingVault } from '../lending/lending-vault.ts'
import { createBrowserAudit } from './audit/browser-audit.ts'
import { type BrowserSessionsOptions, createBrowserSessions } from './sessions/browser-sessions.ts'
import type { LoginLender } from './sign-in/login-lender.ts'
import { type BrowserAdmissionOptions, createBrowserAdmission } from './wire/browser-admission.ts'

export interface AgentBrowserOptions
  extends Pick<BrowserSessionsOptions, 'driverFactory' | 'owner' | 'onChange' | 'clock'>,
    Pick<BrowserAdmissionOptions, 'epoch' | 'onEpochMoved'> {
  vault: Pick<LendingVault, 'context' | 'withLogin'>
}

export type AgentBrowser = ReturnType<typeof createAgentBrowser>

export function createAgentBrowser(options: AgentBrowserOptions) {
  const { driverFactory, owner, vault, epoch, onEpochMoved, onChange, clock = Date.now } = options
  const audit = createBrowserAudit({ clock })
  const credentials = lenderOf(vault)
  const sessions = createBrowserSessions({ enabled: true, driverFactory, owner, audit, credentials, clock, onChange })
  return {
    sessions,
    audit,
    /** Issues the tickets of browser sessions, and answers what comes in on them. */
    admission: createBrowserAdmission({ sessions, epoch, onEpochMoved }),
    /** For the vault: a session gets the one login that the owner has chosen for it, while it lives. */
    authorizeLogin: ({ connectionId, itemId }: { connectionId: string; itemId: string }) =>
      sessions.isLive(connectionId) && sessions.itemOf(connectionId) === itemId,
  }
}

function lenderOf(vault: Pick<LendingVault, 'context' | 'withLogin'>): LoginLender {
  return {
    async withLogin({ sessionId, ...place }, callback) {
      const context = vault.context()
      if (!context) throw new Error('the vault is locked')
      const { ownerId, generation: sessionGeneration } = context
      const makeTotp = (seed: string) => generateTotp(seed).token
      const use = { ...place, ownerId, sessionGeneration, connectionId: sessionId, app: 'browser', makeTotp }
      return vault.withLogin(use, callback)
    },
  }
}
