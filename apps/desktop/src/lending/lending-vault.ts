/**
 * What others may use of the owner's vault in the main process: one secret at a time, lent for one callback.
 *
 * The gateway and the agent browser know no more of the vault than this, so nothing in them can open it.
 */

/** One API key, lent for one callback. */
export interface ApiSecret {
  kind: 'api_secret'
  endpoint: string
  service: string
  secret: string
}

/** One login, lent for one callback. */
export interface Login {
  username: string
  password: string
  /** Returns the code of two-step sign-in, or null when the login has none. Its seed is never handed out. */
  totp(): unknown
}

/** The page that a login is lent to. */
export interface LoginPlace {
  origin: string
  /** Turns the seed of two-step sign-in into the current code. */
  makeTotp?: (seed: string) => unknown
}

/** What may be shown of an API key. */
export interface ProviderItem {
  title: string
  service: string
  endpoint: string
  hasSecret: boolean
}

/** An unlocked vault. Each lock begins a new generation. */
export interface LiveContext {
  ownerId: string
  generation: number
}

/** Who wants to use an item. The caller has `ownerId` and `sessionGeneration` from `context`. */
export interface ItemUse {
  ownerId: string
  sessionGeneration: number
  itemId: string
  signal?: AbortSignal
}

interface ConnectionUse extends ItemUse {
  connectionId: string
  app: string
}

export interface KeyUse extends ConnectionUse {
  provider: string
}

export interface LoginUse extends ConnectionUse, LoginPlace {
  site: string
}

/** An item that can't be lent: it is gone, or of another kind. Whatever else fails, the vault couldn't be read. */
export class ItemUnavailableError extends Error {
  constructor() {
    super('Vault operation unavailable.')
  }
}

export interface LendingVault {
  isUnlocked(): boolean
  /** Null while the vault is locked. */
  context(): LiveContext | null
  lock(): void
  /** An error of the callback reaches the caller unchanged. */
  withApiSecret<Answer>(use: KeyUse, callback: (key: ApiSecret) => Answer | Promise<Answer>): Promise<Answer>
  withLogin<Answer>(use: LoginUse, callback: (login: Login) => Answer | Promise<Answer>): Promise<Answer>
}
