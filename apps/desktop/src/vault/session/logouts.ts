import type { AccountClient } from '@orvane-tavra/web-core/accounts'

/** A lock ends every request under way, also those that end a session. So one without an answer is sent again. */
const MAX_TRIES = 5

/** Ends sessions on the server, after whoever asks for it has gone on. What becomes of that is of no concern to them. */
export function createLogouts(accounts: Pick<AccountClient, 'logout'>) {
  const underWay = new Set<Promise<void>>()
  /** The sessions that no try has ended. A computer that goes to sleep locks the vault, and loses its network. */
  const left = new Set<string>()

  async function logOut(sessionToken: string) {
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      try {
        await accounts.logout(sessionToken)
        return
      } catch (error) {
        // The server doesn't know the session any more. Higher numbers are answers of a proxy that can't reach it.
        if (Object(error).status < 500) return
      }
    }
    left.add(sessionToken)
  }

  function begin(sessionToken: unknown) {
    if (typeof sessionToken !== 'string') return
    const logout = Promise.resolve()
      .then(() => logOut(sessionToken))
      .finally(() => underWay.delete(logout))
    underWay.add(logout)
  }

  return {
    begin,
    /** Called after a sign-in: the server can be reached again, and has proven that it is the same. */
    endLeftSessions() {
      const sessionTokens = [...left]
      left.clear()
      sessionTokens.forEach(begin)
    },
    /** Completes once the logouts that are under way have ended, however they end. */
    async done(): Promise<void> {
      await Promise.all(underWay)
    },
  }
}
