import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { startBrowser } from './support/a-browser.ts'
import { confirmRecoveryKey, PASSWORD, readRecoveryKey } from './support/person.ts'
import { freePort, startProgram } from './support/program.ts'

let folder: string
let port: number

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'journey-'))
  port = await freePort()
})
afterEach(() => rmSync(folder, { recursive: true }))

/** What a person's `npm start` runs. */
const startVault = (env: Record<string, string> = {}) =>
  startProgram('apps/web/host/start.ts', { PORT: String(port), ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'), ...env })

it('starts with one command, shows its page without a complaint of the browser, and stops cleanly', async () => {
  const { program, output } = await startVault()
  expect(output()).toContain(`Orvane Tavra is at http://localhost:${port}`)

  const browser = await startBrowser()
  const page = await browser.newDevice()
  await page.goto(`http://127.0.0.1:${port}/some/place`)
  await page.getByRole('heading', { name: 'Sign in' }).waitFor()
  expect(page.url()).toBe(`http://localhost:${port}/some/place`)
  expect(browser.complaints).toEqual([])

  const second = await startVault()
  expect(second.output()).toContain(`Port ${port} is taken.`)
  expect(second.output()).not.toContain(' at ')

  // The browser's connections are still open, and must not hold up the exit.
  program.kill('SIGTERM')
  expect(await once(program, 'exit')).toEqual([0, null])
  await browser.close()
})

it('unlocks a vault with a passkey in dev-token mode', async () => {
  const token = crypto.randomUUID()
  const { program } = await startVault({
    NODE_ENV: 'development',
    ORVANE_TAVRA_AUTH: 'dev-token',
    ORVANE_TAVRA_API_TOKEN: token,
  })
  const browser = await startBrowser()
  const page = await browser.newDevice()
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('WebAuthn.enable')
  await devTools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      ctap2Version: 'ctap2_1',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      hasPrf: true,
    },
  })

  await page.goto(`http://localhost:${port}`)
  await page.getByRole('button', { name: 'Create your vault' }).click()
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD)
  await page.getByLabel('Confirm password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Continue' }).click()
  await confirmRecoveryKey(page, await readRecoveryKey(page))

  await page.getByRole('button', { name: 'Health view' }).click()
  await page.getByRole('button', { name: 'Add a passkey' }).click()
  await page.getByText('Passkey added. You can now unlock with it.').waitFor()

  await page.keyboard.press('Control+l')
  await page.getByRole('button', { name: 'Unlock with passkey' }).click()
  await page.getByRole('heading', { name: 'Your vault is empty' }).waitFor()
  expect(browser.complaints).toEqual([])

  program.kill('SIGTERM')
  await once(program, 'exit')
  await browser.close()
})
