/*
 * Lets the same guessing agent ask through two admissions whose vaults differ only in their key,
 * and expects equal chunks from both, so that where an answer is cut tells nothing of the key.
 */
import { expect, it } from 'vitest'
import { chunksOfGuesses, GUESSES, repeatInstructions, TWO_KEYS } from '../../gateway/guards/test/repeated-guesses.ts'
import { aLendingVault } from '../../gateway/test/a-lending-vault.ts'
import { aCloudAdmission } from './test/a-cloud-admission.ts'

it('cuts the answer to an agent that guesses in the same places, whatever the key is', async () => {
  const answers = TWO_KEYS.map(async (key) => {
    const { port, issue } = await aCloudAdmission({ vault: aLendingVault(key), upstream: repeatInstructions })
    const { bearer } = await issue()
    return chunksOfGuesses(port, bearer)
  })
  const [one, other] = await Promise.all(answers)
  // Two answers that were cut at the very start would be equal too, and prove nothing.
  expect(one!.length).toBeGreaterThan(GUESSES.length)
  expect(one).toBe(other)
})
