/*
 * Checks that the callback runtime picks the function by the kind of the secret, passes the whole
 * use on and wraps the answer with its own id. A kind without a function must end in an error
 * rather than in an empty result.
 */
import { expect, it, vi } from 'vitest'
import { CallbackCredentialRuntime, type CredentialUse, type SecretMaterial } from '../index.ts'
import { apiSecret, aRequest, login } from './test/a-broker.ts'

function aUse(material: SecretMaterial): CredentialUse {
  const { context, target, purpose } = aRequest()
  return { context, target, purpose, material, destination: { type: 'origin', value: 'https://shop.example' } }
}

it('hands each kind of secret to its own function, with all that is known of the use', async () => {
  // One function is asynchronous and the other isn't, since the runtime awaits either kind of
  // answer.
  const injectLogin = vi.fn(async () => ({ used: true }))
  const injectApiSecret = vi.fn(() => ({ status: 'sent' }))
  const runtime = new CallbackCredentialRuntime({ id: 'companion', injectLogin, injectApiSecret })
  expect(await runtime.useCredential(aUse(login))).toEqual({ adapterId: 'companion', output: { used: true } })
  expect(await runtime.useCredential(aUse(apiSecret))).toEqual({ adapterId: 'companion', output: { status: 'sent' } })
  // Comparing the full call lists also proves that neither function saw the other's secret.
  expect(injectLogin.mock.calls).toEqual([[aUse(login)]])
  expect(injectApiSecret.mock.calls).toEqual([[aUse(apiSecret)]])
})

it.each([login, apiSecret, { kind: 'secure_note', notes: 'n' } as const])(
  'fails for a secret that it has no function for: $kind',
  async (material) => {
    const runtime = new CallbackCredentialRuntime({ id: 'companion' })
    const refusal = `this runtime cannot use an item of the kind ${material.kind}`
    // The runtime throws inside an async method, so the caller gets a rejected promise, and the
    // message names only the kind.
    await expect(runtime.useCredential(aUse(material))).rejects.toThrow(refusal)
  },
)
