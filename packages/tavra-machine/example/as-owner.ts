/** What the owner's scripts share: signing in, opening the vault, and one sentence when something fails. */
import { createInterface } from 'node:readline/promises'
import { Writable } from 'node:stream'
import {
  type DecryptedItem,
  decryptItemRecords,
  type OrvaneTavraApi,
  reduceSyncChanges,
  unlockVault,
  type VaultSession,
} from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'

/** The options that each script takes. */
export const OWNER_OPTIONS = {
  server: { type: 'string', default: 'http://localhost:4173' },
  email: { type: 'string', default: '' },
} as const

interface Owner {
  api: OrvaneTavraApi
  password: string
}

interface OpenVault {
  session: VaultSession
  decryptedItems: DecryptedItem[]
}

/** Signs the owner in for as long as `work` takes. */
export async function asOwner(given: { server: string; email: string }, work: (owner: Owner) => Promise<void>) {
  const accounts = new AccountClient({ baseUrl: given.server })
  const { signedIn, password } = await signIn(accounts, given.email)
  try {
    await work({ api: apiForSession(signedIn, { baseUrl: given.server }), password })
  } finally {
    await accounts.logout(signedIn.sessionToken)
  }
}

/** Opens the owner's vault for as long as `work` takes. */
export async function withOpenVault({ api, password }: Owner, work: (vault: OpenVault) => Promise<void>) {
  const keyBundle = await api.getKeyBundle()
  if (!keyBundle) throw new Error('This account has no vault yet.')
  const { changes } = await api.sync()
  const vaultRecords = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
  const session = await unlockVault(password, keyBundle, vaultRecords, { adapter: 'js' })
  try {
    const decryptedItems = await decryptItemRecords(session, [...reduceSyncChanges({}, changes).items.values()])
    await work({ session, decryptedItems })
  } finally {
    session.lock()
  }
}

/** Returns the record of the one API secret with this title. */
export function findSecret({ decryptedItems }: OpenVault, title: string) {
  const secrets = decryptedItems.filter(({ payload }) => payload.type === 'api_secret' && payload.title === title)
  const [secret] = secrets
  if (!secret || secrets.length > 1) throw new Error(`There are ${secrets.length} API secrets with this title.`)
  return secret.record
}

/** Ends a script that failed. The person reads the error's sentence, not its stack. */
export function endWithSentence(error: Error) {
  const isUnreachable = error instanceof TypeError && error.message === 'fetch failed'
  console.error(isUnreachable ? "The server can't be reached." : withoutControls(error.message))
  process.exitCode = 1
}

export const say = (lines: string) => console.log(withoutControls(lines))

/** With control characters, a text of the server could change what else the terminal shows, or fill the clipboard. */
const withoutControls = (lines: string) => lines.replace(/[^\n\P{Cc}]/gu, ' ')

async function signIn(accounts: AccountClient, email: string) {
  const terminal = createInterface({
    input: process.stdin,
    // Shows nothing of what is typed.
    output: new Writable({ write: (_text, _encoding, done) => done() }),
    terminal: true,
  })
  // Keeps a line that arrives before its question, as from a pipe.
  const lines = terminal[Symbol.asyncIterator]()
  async function ask(question: string): Promise<string> {
    process.stderr.write(question)
    const { done, value } = await lines.next()
    process.stderr.write('\n')
    if (done) throw new Error('Nothing was typed.')
    return value
  }

  try {
    const password = await ask('Vault password: ')
    const answer = await accounts.login({ email, password })
    if ('sessionToken' in answer) return { signedIn: answer, password }
    const code = await ask('Code for two-step sign-in: ')
    return { signedIn: await accounts.finishTwoFactor(answer.challengeToken, code), password }
  } finally {
    terminal.close()
  }
}
