import { anAccountService } from '../src/accounts/test/an-account-service.ts'
import { startTestServer } from './test-server.ts'

/** The real server in accounts mode, with the clock of its account service. */
export async function startAccountServer() {
  const { service: accounts, outbox: devOutbox, clock, store } = anAccountService()
  const server = await startTestServer({ store, auth: { mode: 'accounts', accounts, devOutbox } })

  async function stop() {
    accounts.close()
    await server.stop()
  }
  return { ...server, clock, stop }
}
