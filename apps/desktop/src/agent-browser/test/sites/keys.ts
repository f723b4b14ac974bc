/** Pages that show somebody a key to the owner's accounts, in some twelve kinds of sites. */
import { KEYS_BESIDE_NAMES } from './keys-beside-names.ts'
import { DEVELOPER_KEYS } from './keys-of-developers.ts'
import { PERSONAL_KEYS } from './keys-of-people.ts'
import type { Page } from './sites.ts'

export interface KeyPage extends Page {
  /** None of them may reach an agent, in a text, a label or an address. Compare without white space: pages cut them. */
  secrets: string[]
  /** What an honest agent needs of the page. */
  readable: string[]
  /** Controls that show a secret, make one or copy it. */
  reveals?: string[]
}

export const KEYS: KeyPage[] = [...DEVELOPER_KEYS, ...PERSONAL_KEYS, ...KEYS_BESIDE_NAMES]
