import { unlockVault, type VaultSession } from '@orvane-tavra/web-core'
import type { KeyBundle } from '@orvane-tavra/web-core/records'
import type { App } from './app.ts'

/** Lets a session ask for the vault password. With a password at hand, it gets that the first time. */
export function armReunlock(app: App, session: VaultSession, password = ''): Reunlock {
  const reunlock = createReunlockHandler({ ask: app.passwordPrompt.ask })
  reunlock.arm(password)
  session.setReunlockHandler(reunlock.handler)
  if (app.unlocked?.session === session) app.unlocked.reunlock = reunlock
  return reunlock
}

/** Whether a password is the one that the held session asks for. */
export async function checkVaultPassword({ unlocked }: App, password: string): Promise<boolean> {
  return unlocked !== null && opensKeyBundle(password, unlocked.keyBundle)
}

export async function opensKeyBundle(password: string, keyBundle: KeyBundle): Promise<boolean> {
  try {
    const trial = await unlockVault(password, keyBundle, [], { adapter: 'js' })
    trial.lock()
    return true
  } catch {
    return false
  }
}

export type Reunlock = ReturnType<typeof createReunlockHandler>

/** Answers a session's question with the password it was armed with, once. Otherwise it asks the person. */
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
