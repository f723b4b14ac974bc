import { afterAll, beforeAll } from 'vitest'
import { startBrowser } from './a-browser.ts'
import { type RunningVault, startVault } from './running-vault.ts'

export interface VaultAndBrowser {
  vault: RunningVault
  browser: Awaited<ReturnType<typeof startBrowser>>
}

/** A vault and a browser for the journeys of one file. Both fields are set before the first test runs. */
export function aVaultAndBrowser(settings?: Record<string, string>): VaultAndBrowser {
  const both = {} as VaultAndBrowser
  beforeAll(async () => {
    ;[both.vault, both.browser] = await Promise.all([startVault(settings), startBrowser()])
  })
  afterAll(async () => {
    await both.browser.close()
    await both.vault.stop()
  })
  return both
}
