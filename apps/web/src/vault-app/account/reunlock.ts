import { unlockVault, type VaultSession, WRONG_PASSWORD } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import type { App } from '../app.ts'
import { codeOf } from '../connection.ts'
import { currentKeyBundle } from './new-secrets.ts'

/** Lets a session ask for the vault password. The first time it gets `password`, if there is one. */
export function armReunlock(app: App, session: VaultSession, password = ''): Reunlock {
  const reunlock = createReunlockHandler({ ask: app.passwordPrompt.ask })
  reunlock.arm(password)
  session.setReunlockHandler(reunlock.handler)
  if (app.unlocked?.session === session) app.unlocked.reunlock = reunlock
  return reunlock
}

/**
 * Whether a password is the one that the open vault asks for. A session without raw keys gets them only with the password
 * that it was unlocked with, even after another device has changed it.
 */
export async function checkVaultPassword(app: App, password: string): Promise<boolean> {
  const { unlocked } = app
  if (!unlocked) return false
  const hasRawKeys = unlocked.session.adapterKind === 'js'
  return opensKeyBundle(password, hasRawKeys ? currentKeyBundle(app) : unlocked.keyBundle)
}

/** Throws when the password could not be tried, such as for want of memory. */
export async function opensKeyBundle(password: string, keyBundle: KeyBundle): Promise<boolean> {
  try {
    const trial = await unlockVault(password, keyBundle, [], { adapter: 'js' })
    trial.lock()
    return true
  } catch (error) {
    if (codeOf(error) === WRONG_PASSWORD) return false
    throw error
  }
}

export type Reunlock = ReturnType<typeof createReunlockHandler>

/** Makes the `handler` that gives a session the vault password: the armed one once, and then what the person types. */
export function createReunlockHandler({ ask }: { ask: () => Promise<string> }) {
  let armedPassword = ''

  return {
    get armed() {
      return armedPassword !== ''
    },
    arm(password: string) {
      armedPassword = password
    },
    disarm() {
      armedPassword = ''
    },
    async handler(): Promise<string> {
      const password = armedPassword
      armedPassword = ''
      return password || ask()
    },
  }
}
