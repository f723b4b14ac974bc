/** Asking for the vault password once more, when a session needs its raw keys. At most one request is open at a time. */

export class ReunlockCancelled extends Error {
  override name = 'ReunlockCancelled'
  constructor() {
    super('You cancelled the password check, so nothing was changed.')
  }
}

interface PendingRequest {
  id: string
  resolve: (password: string) => void
  reject: (error: ReunlockCancelled) => void
}

interface PendingPromptOptions {
  makeId?: () => string
  /** Told the id of the request that is open now, or null. */
  onChange?: (requestId: string | null) => void
}

export type PendingPrompt = ReturnType<typeof createPendingPrompt>

export function createPendingPrompt({
  makeId = () => crypto.randomUUID(),
  onChange = () => {},
}: PendingPromptOptions = {}) {
  let pending: PendingRequest | null = null

  return {
    get requestId() {
      return pending?.id ?? null
    },

    /** Opens a new request. One that is still open is cancelled. */
    ask(): Promise<string> {
      return new Promise((resolve, reject) => {
        const older = pending
        pending = { id: makeId(), resolve, reject }
        older?.reject(new ReunlockCancelled())
        onChange(pending.id)
      })
    },

    /** Answers the request, or cancels it with an empty password. False when it is no longer the open one. */
    settle(requestId: string | null, password: string): boolean {
      if (!pending || pending.id !== requestId) return false
      const { resolve, reject } = pending
      pending = null
      onChange(null)
      if (password) resolve(password)
      else reject(new ReunlockCancelled())
      return true
    },
  }
}
