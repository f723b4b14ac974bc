import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { inject, onTestFinished } from 'vitest'
import { type ChromiumShellOptions, createChromiumShell } from '../../apps/desktop/chromium-shell/chromium-shell.ts'
import type { ShieldHost, ShieldHostOptions } from '../../apps/desktop/src/shield/shield-host.ts'
import { type DesktopOptions, startDesktop } from '../../apps/desktop/src/start-desktop.ts'
import { confirmRecoveryKey, PASSWORD, readRecoveryKey } from './person.ts'

export const EMAIL = 'maya@example.org'

/** The folders of a computer on which the app hasn't been started yet. */
export function aComputer() {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return { home: folder, dataFolder: join(folder, 'data') }
}

type Started = Partial<Omit<DesktopOptions, 'runtime'> & Pick<ChromiumShellOptions, 'displays'>>

/** On a busy machine, a page takes longer to lock than the app would wait. */
const PATIENT_MS = 30_000

/** Starts the desktop app there, and shows its window once the page in it has loaded. */
export async function startApp(computer: ReturnType<typeof aComputer>, { displays, ...options }: Started = {}) {
  const shell = createChromiumShell({ ...computer, headless: true, displays })
  onTestFinished(shell.close)
  const desktop = await startDesktop({
    runtime: shell.runtime,
    environment: {},
    site: inject('site'),
    pageAnswerMs: PATIENT_MS,
    ...options,
  })

  async function quit() {
    await desktop.quit()
    await shell.close()
  }
  return { ...shell, desktop, quit, page: (title = 'Orvane Tavra') => shell.page(title) }
}

/** A host of Shield that notes what it is told. It has no vault: the unlock window's answers are the test's. */
export function aShieldHost(own: Partial<ShieldHost> = {}) {
  const happened: string[] = []
  const note = (what: string) => void happened.push(what)
  let given: ShieldHostOptions | undefined
  const createShieldHost: DesktopOptions['createShieldHost'] = (options) => {
    given = options
    return {
      contract: {},
      dispatchUnlock: async (_event, command) => ({ status: command === 'signIn' ? 'unlocked' : 'failed' }),
      lock: () => note('lock'),
      endCloud: (reason) => note(`end ${reason}`),
      close: async () => note('close'),
      ...own,
    }
  }
  return { createShieldHost, happened, origin: () => given!.getOrigin(), promptUnlock: () => given!.promptUnlock() }
}

export async function chooseThisComputer(page: Page) {
  await page.getByLabel('This computer only').click()
  await page.getByRole('button', { name: 'Continue' }).click()
}

/** Makes a vault on this computer, which mails no code. */
export async function startHere(page: Page) {
  await chooseThisComputer(page)
  await page.getByText('New to Orvane Tavra? Create an account').click()
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('button', { name: 'show the code' }).click()
  const code = await page.getByRole('button', { name: /^\d{6}$/ }).textContent()
  await page.getByLabel('Sign-up code').fill(code!)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByLabel('Confirm password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Create account' }).click()
  await confirmRecoveryKey(page, await readRecoveryKey(page))
}

/** Signs in for AI apps, in the window that asks for it. */
export async function unlockForAiApps(app: Awaited<ReturnType<typeof startApp>>) {
  const unlock = await app.page('Unlock Orvane Tavra')
  await unlock.getByLabel('Email').fill(EMAIL)
  await unlock.getByLabel('Master password').fill(PASSWORD)
  await unlock.getByRole('button', { name: 'Unlock' }).click()
}
