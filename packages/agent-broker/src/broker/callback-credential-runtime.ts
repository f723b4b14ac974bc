import type { CredentialRuntime, CredentialUse, OperationResult, SecretMaterial } from './parts.ts'

/** A use of one kind of secret. */
type UseOf<Kind extends SecretMaterial['kind']> = CredentialUse & { material: Extract<SecretMaterial, { kind: Kind }> }

export interface CallbackRuntimeOptions {
  /** Names the runtime in receipts. */
  id: string
  /** Fills in a login at the use's destination. Its answer may say whether it was `used`, and a `status`. */
  injectLogin?: (use: UseOf<'login'>) => unknown
  /** Adds an API secret to a request to the use's destination, and answers in the same way. */
  injectApiSecret?: (use: UseOf<'api_secret'>) => unknown
}

/** Hands each secret to the function that knows what to do with its kind. */
export class CallbackCredentialRuntime implements CredentialRuntime {
  readonly id: string
  readonly #injectLogin
  readonly #injectApiSecret

  constructor({ id, injectLogin, injectApiSecret }: CallbackRuntimeOptions) {
    this.id = id
    this.#injectLogin = injectLogin
    this.#injectApiSecret = injectApiSecret
  }

  async useCredential(use: CredentialUse): Promise<OperationResult> {
    return { adapterId: this.id, output: await this.#inject(use) }
  }

  #inject(use: CredentialUse): unknown {
    const { material } = use
    if (material.kind === 'login' && this.#injectLogin) return this.#injectLogin({ ...use, material })
    if (material.kind === 'api_secret' && this.#injectApiSecret) return this.#injectApiSecret({ ...use, material })
    throw new Error(`this runtime cannot use an item of the kind ${material.kind}`)
  }
}
