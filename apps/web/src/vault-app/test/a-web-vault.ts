import { expect, vi } from 'vitest'
import { createApp } from '../app.ts'
import { bootVaultApp } from '../entry/boot-vault-app.ts'
import { completeSignup, sendSignupCode } from '../entry/sign-up-flow.ts'

export const PASSWORD = 'correct Horse 7 battery'

/** The web vault in one browser, started in front of a server. */
export async function aWebVault({ url, token = null }: { url: string; token?: string | null }) {
  const app = createApp({ baseUrl: url, desktop: null, reload: () => {} })
  app.api.token = token
  const accounts = await app.loadAccounts()
  accounts.retryDelayMs = 0
  await bootVaultApp(app)

  const state = () => app.state.get()
  /** What the person sees: the view, and the error line where there is one. */
  const shown = () => [state().place.view, state().error].filter(Boolean).join(': ')

  function recoveryKey() {
    const { place } = state()
    if (place.view !== 'recovery-kit') throw new Error(`no recovery kit but ${shown()}`)
    return place.kit.recoveryKey
  }

  async function signUp(email: string, password = PASSWORD) {
    await sendSignupCode(app, email)
    const code = (await accounts.devCode(email)) ?? ''
    await completeSignup(app, { email, code, password })
  }

  /** Waits until sharing is ready, the last thing that follows an unlock. */
  const complete = () => expect.poll(() => state().open.sharingIdentity).toBeTruthy()

  return { app, state, shown, recoveryKey, signUp, complete }
}

/** A network whose faults a test chooses by the path of a request. */
export function aNetwork() {
  const reach = globalThis.fetch
  const none = () => false
  let isCut: (path: string) => boolean = none
  let isLost: (path: string) => boolean = none
  let isLimited = false

  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    const { pathname } = new URL(url)
    if (isCut(pathname)) throw new TypeError('Failed to fetch')
    if (isLimited) return Response.json({ error: 'rate_limited' }, { status: 429 })
    const response = await reach(url, init)
    if (isLost(pathname)) throw new TypeError('Failed to fetch')
    return response
  })

  return {
    /** These requests don't arrive. */
    cut(concerns: (path: string) => boolean) {
      isCut = concerns
    },
    /** The server gets these, but its answers don't come back. */
    loseAnswers(concerns: (path: string) => boolean) {
      isLost = concerns
    },
    /** The server answers that there were too many requests. */
    limit() {
      isLimited = true
    },
    mend() {
      isCut = isLost = none
      isLimited = false
    },
  }
}
