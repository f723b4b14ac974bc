/*
 * Checks how a recipient's device takes in the key of a shared vault, and when it must refuse.
 * Before each test Ana shares her vault with Ben through a real test server. One test reads it on
 * a device that needs the password again. The others forge the server's answer to a request for
 * Ben's own vault and check that his key stays as it was.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../apps/server/test/test-server.ts'
import { randomBytes } from '../crypto.ts'
import { bytesToBase64 } from '../encoding.ts'
import { createVaultKeyEnvelope } from '../sharing/index.ts'
import { wasmAdapter } from '../vault/core-module-adapter.ts'
import { aCircle, type Person } from './test/a-person.ts'

let server: TestServer
let ana: Person
let ben: Person

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

beforeEach(async () => {
  ;({ ana, ben } = await aCircle(server))
  await ana.phone.share(ben)
})

it('reads a shared vault on a device that has to ask for the password first', async () => {
  const tablet = await ben.unlock(wasmAdapter)
  // With no handler there is nobody to ask for the password, so reading fails, and the vault must
  // not count as open afterwards.
  tablet.session.setReunlockHandler(null)
  await expect(tablet.read(ana.vaultId)).rejects.toMatchObject({ code: 'RAW_KEY_FLOW_NEEDS_REUNLOCK' })
  expect(tablet.session.hasVault(ana.vaultId)).toBe(false)

  const askPassword = vi.fn(() => 'correct horse battery')
  tablet.session.setReunlockHandler(askPassword)
  expect(await tablet.read(ana.vaultId)).toEqual(['Bank', 'Mail'])
  // One answer is enough for the whole read.
  expect(askPassword).toHaveBeenCalledTimes(1)
})

/**
 * Expected if either part of the answer names another vault than the one asked for. Only when both
 * name Ben's vault is the refusal that it is his own.
 */
const another = 'server answered with another shared vault'

/** Ben asks for a vault that is his own, and the server answers with a share that Ana has signed. */
it.each<[string, Partial<Record<'membership' | 'envelope', 'ana' | 'ben'>>, string]>([
  ["names Ana's vault", { membership: 'ana', envelope: 'ana' }, another],
  ["names Ana's vault in the envelope", { envelope: 'ana' }, another],
  ["names Ana's vault in the membership", { membership: 'ana' }, another],
  ["names Ben's vault", {}, 'this vault is your own'],
])('never replaces the key of an own vault with a shared key: the share %s', async (_about, named, refusal) => {
  // A part that the row doesn't mention names Ben's vault.
  const vaultIds = { ana: ana.vaultId, ben: ben.vaultId }
  const answer = server.store.getSharedVaultSnapshot(ben.userId, ana.vaultId)
  // Ana really signs this envelope for Ben, so its signature gives no reason to refuse it. The
  // random key differs from Ben's, so a replacement would show.
  const envelope = await createVaultKeyEnvelope({
    ownerPrivateIdentity: ana.phone.ownerPrivateIdentity,
    recipientPublicIdentity: server.store.getSharingIdentity(ben.userId)!,
    vaultId: vaultIds[named.envelope ?? 'ben'],
    generation: 1,
    vaultKey: randomBytes(32),
  })
  const membership = { ...answer.membership, vaultId: vaultIds[named.membership ?? 'ben'] }
  vi.spyOn(ben.api, 'getSharedVaultSnapshot').mockResolvedValue({ ...answer, membership, envelope, items: [] })

  // The key is read before and after the refusal, since an error alone wouldn't prove that it was
  // left in place.
  const ownKey = await ben.phone.session.withVaultKey(ben.vaultId, bytesToBase64)
  await expect(ben.phone.read(ben.vaultId)).rejects.toThrow(refusal)
  expect(await ben.phone.session.withVaultKey(ben.vaultId, bytesToBase64)).toBe(ownKey)
  expect(ben.phone.session.vaultIds()).toContain(ben.vaultId)
})
