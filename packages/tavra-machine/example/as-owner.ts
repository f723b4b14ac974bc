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

/** Returns the next line that the owner types. It isn't shown. */
type Ask = (question: string) => Promise<string>

interface Owner {
  api: OrvaneTavraApi
  password: string
  ask: Ask
}

interface OpenVault {
  session: VaultSession
  decryptedItems: DecryptedItem[]
}

/** Signs the owner in for as long as `work` takes. */
export async function asOwner(given: { server: string; email: string }, work: (owner: Owner) => Promise<void>) {
  const accounts = new AccountClient({ baseUrl: given.server })
  const { ask, close } = openTerminal()
  try {
    const { signedIn, password } = await signIn(accounts, given.email, ask)
    // Every request carries both. If one couldn't be sent, the error would quote it.
    const isSession = [signedIn.accountId, signedIn.sessionToken].every((text) => /^[\w.:-]+$/.test(text))
    if (!isSession) throw new Error("The server's answer holds no session.")
    try {
      await work({ api: apiForSession(signedIn, { baseUrl: given.server }), password, ask })
    } finally {
      // What has become of the work is told either way.
      await accounts.logout(signedIn.sessionToken).catch(() => {})
    }
  } finally {
    close()
  }
}

/** Opens the owner's vault for as long as `work` takes. */
export async function withOpenVault(
  { api, password }: Pick<Owner, 'api' | 'password'>,
  work: (vault: OpenVault) => Promise<void>,
) {
  const keyBundle = await api.getKeyBundle()
  if (!keyBundle) throw new Error('This account has no vault yet.')
  const { changes } = await api.sync()
  const vaultRecords = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
  const session = await unlockVault(password, keyBundle, vaultRecords, { adapter: 'js' }).catch((cause) => {
    throw new Error('The vault that the server has sent does not open.', { cause })
  })
  try {
    const { items } = reduceSyncChanges({}, changes)
    // A damaged item is in nobody's way.
    const decryptedItems = await decryptItemRecords(session, [...items.values()], { onUnreadable: () => {} })
    await work({ session, decryptedItems })
  } finally {
    session.lock()
  }
}

/** Returns the one API secret with this title. */
export function findSecret({ decryptedItems }: OpenVault, title: string) {
  const secrets = decryptedItems.filter(({ payload }) => payload.type === 'api_secret' && payload.title === title)
  const [secret] = secrets
  if (!secret || secrets.length > 1) throw new Error(`There are ${secrets.length} API secrets with this title.`)
  return secret
}

/** Ends a script that failed. The person reads the error's sentence, not its stack. */
export function endWithSentence(error: Error) {
  const isUnreachable = error instanceof TypeError && error.message === 'fetch failed'
  console.error(isUnreachable ? "The server can't be reached." : inOneLine(error.message))
  process.exitCode = 1
}

export const say = (...lines: string[]) => console.log(lines.map(inOneLine).join('\n'))

/**
 * A text of the server could otherwise add lines of its own, change what else the terminal shows, or fill the clipboard.
 */
const inOneLine = (text: string) => text.replace(/[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]/gu, ' ')

async function signIn(accounts: AccountClient, email: string, ask: Ask) {
  const password = await ask('Vault password: ')
  const answer = await accounts.login({ email, password })
  if ('sessionToken' in answer) return { signedIn: answer, password }
  const code = await ask('Code for two-step sign-in: ')
  return { signedIn: await accounts.finishTwoFactor(answer.challengeToken, code), password }
}

/** Stays open until the last question, since it may already have read the lines that answer later ones, as from a pipe. */
function openTerminal() {
  const terminal = createInterface({
    input: process.stdin,
    // Shows nothing of what is typed.
    output: new Writable({ write: (_text, _encoding, done) => done() }),
    terminal: true,
  })
  // Otherwise Ctrl+C would only close the terminal, and the work would go on.
  terminal.on('SIGINT', () => process.exit(130))
  const lines = terminal[Symbol.asyncIterator]()

  async function ask(question: string): Promise<string> {
    process.stderr.write(question)
    const { done, value } = await lines.next()
    process.stderr.write('\n')
    if (done) throw new Error('Nothing was typed.')
    return value
  }
  return { ask, close: () => terminal.close() }
}
