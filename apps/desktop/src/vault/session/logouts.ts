import type { AccountClient } from '@orvane-tavra/web-core/accounts'

/** A lock ends every request under way, also those that end a session. So one without an answer is sent again. */
const MAX_TRIES = 5

/** Ends sessions on the server, after whoever asks for it has gone on. What becomes of that is of no concern to them. */
export function createLogouts(accounts: Pick<AccountClient, 'logout'>) {
  const underWay = new Set<Promise<void>>()

  async function logOut(sessionToken: string) {
    for (let tries = 0; tries < MAX_TRIES; tries++) {
      try {
        await accounts.logout(sessionToken)
        return
      } catch (error) {
        // The server has answered: it doesn't know the session any more.
        if (Object(error).status) return
      }
    }
  }

  return {
    begin(sessionToken: unknown) {
      if (typeof sessionToken !== 'string') return
      const logout = Promise.resolve()
        .then(() => logOut(sessionToken))
        .finally(() => underWay.delete(logout))
      underWay.add(logout)
    },
    /** Completes once the logouts that are under way have ended, however they end. */
    async done(): Promise<void> {
      await Promise.all(underWay)
    },
  }
}
