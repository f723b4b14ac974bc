/*
 * Starts a vault server with accounts for tests, and hands back its store and clock beside the
 * means to send requests.
 */
import { AccountService } from '../src/accounts/account-service.ts'
import { TWO_STEP_KEY } from '../src/accounts/test/an-account-service.ts'
import { openVaultServer } from '../src/open-server.ts'
import { CiphertextStore } from '../src/store/ciphertext-store.ts'
import { aClock } from './clock.ts'
import { listenForTests } from './test-server.ts'

// Awaited first, because the next line calls `createServerSetup()` while the module loads.
await AccountService.ready()
const env = { ORVANE_TAVRA_OPAQUE_SETUP: AccountService.createServerSetup(), ORVANE_TAVRA_2FA_KEY: TWO_STEP_KEY }

/** The whole server in accounts mode, as the programs open it, with a clock that tests move. */
export async function startAccountServer(settings: Record<string, string> = {}) {
  const clock = aClock()
  const store = new CiphertextStore()
  // `settings` come last, so a test can override either key. Without them, all servers started
  // from this module share the same two.
  const options = { env: { ...env, ...settings }, store, now: clock.now, relayVerify: false }
  const { server, close } = await openVaultServer(options)
  return { ...(await listenForTests(server, close)), store, clock }
}
