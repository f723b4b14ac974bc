/*
 * Checks how a session that holds handles exchanges them for raw keys, by asking for the password
 * again. An owner's vault and item are made once, and each test opens them on a new device with
 * the WASM adapter. The tests then look at the adapter kind, the prompts and the unreleased
 * handles, after success, refusal and a lock.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { anItem, aVault, onAnotherDevice, type TestVault } from '../../test/a-vault.ts'
import type { LiveItemRecord } from '../records/index.ts'
import { wasmAdapter } from './core-module-adapter.ts'
import { RawKeyFlowNeedsReunlockError } from './vault-errors.ts'

let owner: TestVault
let item: LiveItemRecord
beforeAll(async () => {
  owner = await aVault()
  item = (await anItem(owner)).record
})

let device: Awaited<ReturnType<typeof onAnotherDevice>>
// Tests change the adapter kind or lock the session, so none may inherit the device of another.
// That is also why two tests can both create a vault with the id "second".
beforeEach(async () => {
  device = await onAnotherDevice(owner, wasmAdapter)
})

it('asks for the password once, however many operations need raw keys', async () => {
  const { session, watch } = device
  const ask = vi.fn(async () => owner.password)
  session.setReunlockHandler(ask)
  expect(session.adapterKind).toBe('wasm')

  // Both operations start while the session still has handles, so they must share one prompt. The
  // call after them finds raw keys and needs none.
  const [created] = await Promise.all([session.createVault('second'), session.rotateItemKey(item)])
  await session.withVaultKey(owner.vault.id, () => 'lent')

  expect(ask).toHaveBeenCalledOnce()
  expect(session.adapterKind).toBe('js')
  expect(session.vaultIds()).toEqual([owner.vault.id, created.id])
  expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })
  expect(watch.unreleased()).toEqual([])
})

it.each([
  ['a cancelled prompt', () => null, 'vault password prompt was cancelled'],
  ['a prompt that fails', () => Promise.reject(new Error('closed')), 'closed'],
  ['a wrong password', () => 'wrong', 'ciphertext authentication failed'],
])('goes on with its handles after %s, and asks again the next time', async (_what, askPassword, message) => {
  const { session } = device
  session.setReunlockHandler(askPassword)
  // Turns the rejection into a value. Had the call succeeded, this would be a vault without a
  // message, and the next check would fail.
  const refusal = await session.createVault('second').catch((error) => error)

  expect(refusal.message).toBe(message)
  expect(refusal).not.toHaveProperty('code')
  expect(session.adapterKind).toBe('wasm')
  expect(await session.decryptItem(item)).toMatchObject({ title: 'Bank' })

  // A refusal must not be remembered: the same session accepts the right password on the next
  // attempt.
  session.setReunlockHandler(() => owner.password)
  expect(await session.createVault('second')).toMatchObject({ id: 'second' })
})

it('says that it needs the password when nobody can be asked, and still does what handles can do', async () => {
  const { session } = device
  session.setReunlockHandler(null)
  await expect(session.withVaultKey(owner.vault.id, () => 'lent')).rejects.toThrow(RawKeyFlowNeedsReunlockError)
  expect(new RawKeyFlowNeedsReunlockError()).toMatchObject({ code: 'RAW_KEY_FLOW_NEEDS_REUNLOCK' })
  // An update needs no raw keys, so it works without a handler and takes the item from revision 1
  // to 2.
  expect(await session.updateItem(item, { title: 'new' })).toMatchObject({ revision: 2 })
  expect(() => session.setReunlockHandler('password' as never)).toThrow(
    new TypeError('reunlock handler must be a function'),
  )
})

// No password could supply the missing key, so the refusal has to come before the prompt.
it('asks for no password when it lacks the key of the vault', async () => {
  const ask = vi.fn()
  device.session.setReunlockHandler(ask)
  await expect(device.session.withVaultKey('elsewhere', () => 'lent')).rejects.toThrow('vault key unavailable')
  await expect(device.session.withItemKey({ ...item, vaultId: 'elsewhere' }, () => 'lent')).rejects.toThrow(
    'vault key unavailable',
  )
  expect(ask).not.toHaveBeenCalled()
})

it('stays locked when the password comes after the lock', async () => {
  const { session, watch } = device
  const password = Promise.withResolvers<string>()
  session.setReunlockHandler(() => password.promise)
  const created = session.createVault('second')
  session.lock()
  // The handles are gone although the prompt is still open. Waiting for a person must therefore
  // not count as an operation under way, since `SessionLock` would then hold the release back.
  expect(watch.unreleased()).toEqual([])

  password.resolve(owner.password)
  await expect(created).rejects.toThrow('vault is locked')
  expect(session.adapterKind).toBe('wasm')
})

it('lets an item that is being written keep its handles', async () => {
  const { session, watch } = device
  watch.onStep = async () => {
    // Upgrades the session in the middle of the update, whose handles must stay usable until it
    // ends.
    await session.withVaultKey(owner.vault.id, () => 'upgraded')
  }
  const updated = await session.updateItem(item, { title: 'new' })

  expect(session.adapterKind).toBe('js')
  // The owner's session reads the result, which shows that the exchange left the envelopes intact.
  expect(await owner.session.decryptItem(updated)).toEqual({ title: 'new' })
  expect(watch.unreleased()).toEqual([])
})
