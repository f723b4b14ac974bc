/**
 * How hard a password is to guess.
 *
 * The estimator and its word lists are large, so a page loads them only when it first needs them, and then keeps them.
 */
import type { ZxcvbnFactory } from '@zxcvbn-ts/core'
import { nextTurn } from '../next-turn.ts'

export interface PasswordStrength {
  /** From 0, the weakest, to 4. */
  score: number
}

/** The time for a password grows with the square of its length, so any characters after these aren't looked at. */
const MAX_LENGTH = 256

let estimator: ZxcvbnFactory | null = null
let loading: Promise<void> | null = null

/** Loads the estimator, once for all callers. After a failure the next call tries again. */
export function loadPasswordStrength(): Promise<void> {
  loading ??= load().catch((error) => {
    loading = null
    throw error
  })
  return loading
}

async function load(): Promise<void> {
  const [{ ZxcvbnFactory }, { dictionary, adjacencyGraphs }] = await Promise.all([
    import('@zxcvbn-ts/core'),
    import('@zxcvbn-ts/language-common'),
  ])
  // Unpacking the word lists took a while, and indexing them takes as long again. In between the page may draw.
  await nextTurn()
  estimator = new ZxcvbnFactory({ dictionary, graphs: adjacencyGraphs, maxLength: MAX_LENGTH })
}

export function passwordStrengthReady(): boolean {
  return estimator !== null
}

/** Null until the estimator is loaded. A password made of `extraWords`, such as its login's title, counts as weak. */
export function passwordStrength(password: string, extraWords: string[] = []): PasswordStrength | null {
  if (!estimator) return null
  const { score } = estimator.check(password, extraWords)
  // The estimator holds on to the last password, its repeated part and the extra words, even after the vault is locked.
  // This harmless password takes the place of all three.
  estimator.check('aa')
  return { score }
}
