import type { Page } from 'playwright'
import type { RunningVault } from './running-vault.ts'

export const PASSWORD = 'Correct-Horse-42-Staple'

/** Signs somebody up until the page shows the new Recovery Key, and returns that key. */
export async function signUp(page: Page, vault: RunningVault, email: string, password = PASSWORD) {
  await page.goto(vault.origin)
  await page.getByText('New to Orvane Tavra? Create an account').click()
  await page.getByLabel('Email').fill(email)
  await page.getByRole('button', { name: 'Send code' }).click()
  const code = page.getByLabel('Code from the email')
  // Until the page asks for it, the newest mail can be one from an earlier sign-up.
  await code.waitFor()
  await code.fill(await vault.mailedCode(email))
  await page.getByLabel('Vault password').fill(password)
  await page.getByLabel('Confirm password').fill(password)
  await page.getByRole('button', { name: 'Create account' }).click()
  return readRecoveryKey(page)
}

export async function readRecoveryKey(page: Page) {
  const kit = await page.getByLabel('Recovery Key', { exact: true }).textContent()
  return kit!.match(/[0-9A-Z]{4}/g)!.join('-')
}

/** Types back the groups that the page asks for, and opens the vault. */
export async function confirmRecoveryKey(page: Page, recoveryKey: string) {
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  const groups = recoveryKey.split('-')
  for (const number of [1, 4, 6, 8]) await page.getByLabel(`Group ${number}`).fill(groups[number - 1]!)
  await page.getByRole('button', { name: 'Verify key' }).click()
  await page.getByRole('button', { name: 'Open your vault' }).click()
}

export async function signIn(page: Page, vault: RunningVault, email: string, password = PASSWORD) {
  await page.goto(vault.origin)
  await page.getByLabel('Email').fill(email)
  await page.getByLabel('Vault password').fill(password)
  await page.getByRole('button', { name: 'Sign in' }).click()
}

/** Somebody new, in front of their empty vault. */
export async function aNewPerson(page: Page, vault: RunningVault, email: string) {
  const recoveryKey = await signUp(page, vault, email)
  await confirmRecoveryKey(page, recoveryKey)
  return { page, email, recoveryKey }
}

export async function addLogin(page: Page, title: string, password = 'tidal-Lantern-7741') {
  await page.getByRole('button', { name: 'New item' }).click()
  await page.getByLabel('Title').fill(title)
  await page.getByRole('textbox', { name: 'Password' }).fill(password)
  await page.getByRole('button', { name: 'Save encrypted' }).click()
  await page.getByText(`${title} saved and encrypted`).waitFor()
}

/** Opens a section of the settings. */
export async function openSettings(page: Page, section: string) {
  await page.getByRole('button', { name: 'Settings view' }).click()
  await page.getByRole('button', { name: `${section} section` }).click()
}
