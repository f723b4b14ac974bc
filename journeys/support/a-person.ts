/*
 * Drives a vault's web pages through Playwright as a person would, by visible labels and button
 * names. A new account goes through sign-up and then the confirmation of its Recovery Key, which
 * takes the string that sign-up returned. Signing in later needs only the email and the same
 * password.
 */
import type { Page } from 'playwright'
import type { RunningVault } from './a-vault.ts'

export const PASSWORD = 'Correct-Horse-42-Staple'

/** Signs somebody up, up to the new Recovery Key, which it answers. */
export async function signUp(page: Page, vault: RunningVault, email: string, password = PASSWORD) {
  await page.goto(vault.origin)
  await page.getByText('New to Orvane Tavra? Create an account').click()
  await page.getByLabel('Email').fill(email)
  await page.getByRole('button', { name: 'Send code' }).click()
  await page.getByLabel('Code from the email').fill(await vault.mailedCode(email))
  await page.getByLabel('Vault password').fill(password)
  await page.getByLabel('Confirm password').fill(password)
  await page.getByRole('button', { name: 'Create account' }).click()
  const kit = await page.getByLabel('Recovery Key', { exact: true }).textContent()
  // Picks out each run of four capitals or digits and joins them with hyphens, so `AB12 CD34`
  // becomes `AB12-CD34`. Text without such a run makes this throw.
  return kit!.match(/[0-9A-Z]{4}/g)!.join('-')
}

/** Types back the groups that the page asks for, and opens the vault. */
export async function confirmRecoveryKey(page: Page, recoveryKey: string) {
  await page.getByRole('button', { name: "I've saved it securely" }).click()
  const groups = recoveryKey.split('-')
  // The labels count from 1 and the array from 0, so `Group 4` gets `groups[3]`. The key needs at
  // least eight groups.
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
