/** Asking for the vault password once more, when a session needs raw keys. At most one request is open at a time. */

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
  /** Called with the id of the request that is open now, or with null. */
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

    /** Opens a new request, and cancels the request that is still open. */
    ask(): Promise<string> {
      return new Promise((resolve, reject) => {
        const older = pending
        pending = { id: makeId(), resolve, reject }
        older?.reject(new ReunlockCancelled())
        onChange(pending.id)
      })
    },

    /** Ends a request with the typed password; an empty one cancels it. Returns false when the request isn't open. */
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
