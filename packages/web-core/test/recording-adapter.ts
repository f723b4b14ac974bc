import type { KeyAdapter } from '../src/vault/key-adapter.ts'

/**
 * Wraps an adapter to watch it. The wrapped adapter fails when a released key is used, and `unreleased` returns every
 * key and plaintext that has not been released or zero-filled.
 */
export function recordingAdapter(adapter: KeyAdapter) {
  const secrets = new Set<unknown>()
  const freed = new Set<unknown>()
  const isReleased = (secret: unknown) =>
    secret instanceof Uint8Array ? secret.every((byte) => byte === 0) : freed.has(secret)

  const recorder = {
    steps: 0,
    /** Runs at the end of each step, before the caller gets the result. */
    onStep: async (_step: number): Promise<void> => {},
    unreleased: () => [...secrets].filter((secret) => !isReleased(secret)),
  }

  async function step<T>(inputs: unknown[], run: () => Promise<T>): Promise<T> {
    if (inputs.some(isReleased)) throw new Error('a released key was used')
    for (const input of inputs) secrets.add(input)
    const result = await run()
    await recorder.onStep(++recorder.steps)
    if (inputs.some(isReleased)) throw new Error('a key was released while it was in use')
    return result
  }

  async function made<T>(secret: Promise<T>): Promise<T> {
    secrets.add(await secret)
    return secret
  }

  const recorded: KeyAdapter = {
    kind: adapter.kind,
    randomKey: (name) => step([], () => made(adapter.randomKey(name))),
    deriveKek: (...password) => step([], () => made(adapter.deriveKek(...password))),
    unwrap: (method, key, ...rest) => step([key], () => made(adapter.unwrap(method, key, ...rest))),
    wrap: (method, wrappingKey, key, context) =>
      step([wrappingKey, key], () => adapter.wrap(method, wrappingKey, key, context)),
    encrypt: (key, plaintext, context) => step([key, plaintext], () => adapter.encrypt(key, plaintext, context)),
    decrypt: (key, ...rest) => step([key], () => made(adapter.decrypt(key, ...rest))),
    free(key) {
      freed.add(key)
      adapter.free(key)
    },
  }
  return Object.assign(recorder, { adapter: recorded })
}
