/*
 * Signs and checks a machine's public key record, then seals the Item Key of an API secret to a
 * machine. The record tests alter a stored record and expect the same refusal whichever check
 * fails. The sealing tests share a vault and a secret that `beforeAll` creates; they seal once
 * through the session and once with the bare key, then open the envelope as the machine would. The
 * refusals start from a whole input and spoil one part of it.
 */
import { beforeAll, expect, it } from 'vitest'
import { anItem, aVault, type TestVault } from '../../test/a-vault.ts'
import { randomBytes } from '../crypto.ts'
import type { SharingIdentity } from '../records/index.ts'
import {
  generateSharingIdentity,
  openItemKeyEnvelope,
  type PrivateSharingIdentity,
  publicSharingIdentityFromPrivate,
} from '../sharing/index.ts'
import storedShares from '../sharing/test/stored-shares.json' with { type: 'json' }
import type { DecryptedItem } from '../vault/index.ts'
import { createMachineEnvelope, machinePublicKeyRecord, verifyMachinePublicKeyRecord } from './index.ts'

/**
 * The stored roles are swapped here: the owner of the shares plays the machine, and their
 * recipient plays the owner. The signature in `stored` fits this assignment, so other identities
 * would make it invalid.
 */
const machinePublicIdentity = storedShares.ownerPublicIdentity as SharingIdentity
const ownerPrivateIdentity = storedShares.recipientPrivateIdentity as PrivateSharingIdentity
const ownerPublicIdentity = publicSharingIdentityFromPrivate(ownerPrivateIdentity)
const parties = { ownerPrivateIdentity, machinePublicIdentity }

/** A record as servers have stored it: its signature must stay valid. */
const stored = {
  kind: 'machinePublicKey',
  version: 1,
  ownerUserId: ownerPublicIdentity.userId,
  environment: 'build-2',
  keyId: machinePublicIdentity.keyId,
  hpkePublicKey: machinePublicIdentity.hpkePublicKey,
  signerKeyId: ownerPublicIdentity.keyId,
  signature: 'xQteLttAqOv+DKTjbs7f3tvwVYn1tmJdQBWOipNd5jGLymNE/EC2HhG9nHlAJbgVafmU3Cgor0M/65fEOcYS6w==',
}

it('signs the key of a machine, whatever order its fields come back in', async () => {
  const record = await machinePublicKeyRecord({ ...parties, environment: 'build-2' })
  expect(record).toEqual({ ...stored, signature: expect.any(String) })
  // Verifying serialises the fields in the order of `SIGNED_FIELDS`, so the reversed record yields
  // the same signed bytes.
  const reordered = Object.fromEntries(Object.entries(record).reverse())
  for (const signed of [record, reordered, stored]) {
    expect(await verifyMachinePublicKeyRecord(signed, ownerPublicIdentity)).toBe(true)
  }
})

// A changed environment or `hpkePublicKey` still has a valid form, so the signature has to catch
// it. `signature: undefined` keeps its key, so the count of eight fields holds and the type check
// refuses it, while `revision` makes nine.
it.each<[string, unknown]>([
  ['another environment', { ...stored, environment: 'deploy' }],
  ['another key of the machine', { ...stored, hpkePublicKey: ownerPublicIdentity.hpkePublicKey }],
  ['another key id', { ...stored, keyId: ownerPublicIdentity.keyId }],
  ['another owner', { ...stored, ownerUserId: 'eve' }],
  ['another signer', { ...stored, signerKeyId: machinePublicIdentity.keyId }],
  ['a signature without padding', { ...stored, signature: stored.signature.replaceAll('=', '') }],
  ['no signature', { ...stored, signature: undefined }],
  ['an additional field', { ...stored, revision: 1 }],
  ['no field at all', null],
])('accepts no record with %s', async (_what, record) => {
  const refusal = 'invalid machine public key record'
  await expect(verifyMachinePublicKeyRecord(record, ownerPublicIdentity)).rejects.toThrow(refusal)
})

it('accepts no record that somebody else signed in the name of the owner', async () => {
  const eve = await generateSharingIdentity(ownerPublicIdentity.userId)
  // With the owner's user id and key id, the forged record passes the comparisons in `isRecordOf`.
  // What fails is the signature, checked against the owner's own signing key.
  const forged = await machinePublicKeyRecord({
    ...parties,
    ownerPrivateIdentity: { ...eve.privatePayload, keyId: ownerPublicIdentity.keyId },
    environment: 'build-2',
  })
  await expect(verifyMachinePublicKeyRecord(forged, ownerPublicIdentity)).rejects.toThrow(
    'invalid machine public key record',
  )
})

it.each(['', 'Build', 'build 2', 'b'.repeat(33)])(
  'signs nothing for an environment called "%s"',
  async (environment) => {
    await expect(machinePublicKeyRecord({ ...parties, environment })).rejects.toThrow('invalid machine environment')
  },
)

/**
 * Two characters thirteen times give the 26 that the pattern asks for after `mach_`.
 */
const machineUid = `mach_${'a2'.repeat(13)}`
let vault: TestVault
let secret: DecryptedItem
beforeAll(async () => {
  vault = await aVault()
  secret = await anItem(vault, { type: 'api_secret', secret: 'the secret' })
})

it('seals an API secret to a machine, with the session or with the key alone', async () => {
  const machine = await generateSharingIdentity('machine')
  const envelopeOf = { ownerPrivateIdentity, machinePublicIdentity: machine.publicRecord, machineUid, generation: 1 }
  const itemRecord = secret.record
  const itemKey = await vault.session.withItemKey(itemRecord, (key) => new Uint8Array(key))
  // A second copy, because comparing `itemKey` with itself at the end would pass even if sealing
  // had overwritten it.
  const kept = new Uint8Array(itemKey)

  for (const source of [{ session: vault.session }, { itemKey }]) {
    const envelope = await createMachineEnvelope({ ...envelopeOf, ...source, itemRecord })
    expect(envelope).toMatchObject({
      itemId: itemRecord.id,
      recipientUserId: machineUid,
      recipientKeyId: machine.publicRecord.keyId,
      signerKeyId: ownerPublicIdentity.keyId,
    })
    // The machine was generated with the user id `machine`, but the envelope is addressed to its
    // uid, so the opening identity takes that uid too.
    const opened = await openItemKeyEnvelope({
      envelope,
      ownerPublicIdentity,
      recipientPrivateIdentity: { ...machine.privatePayload, userId: machineUid },
      expectedGeneration: 1,
    })
    expect(opened).toEqual(kept)
  }
  expect(itemKey).toEqual(kept)
})

// The changes are functions because the table is built before `beforeAll` has set `vault`.
// `session: null` takes the session out of the whole input, so that the key itself gets checked.
it.each<[string, () => object | Promise<object>, string]>([
  ['a session and a key at once', () => ({ itemKey: randomBytes(32) }), 'invalid machine envelope input'],
  ['a malformed machine uid', () => ({ machineUid: 'machine-1' }), 'invalid machine envelope input'],
  ['a generation of 0', () => ({ generation: 0 }), 'invalid machine envelope input'],
  ['a key that is too short', () => ({ session: null, itemKey: randomBytes(31) }), 'invalid item key'],
  ['no key at all', () => ({ session: null }), 'invalid item key'],
  [
    'a login',
    async () => ({ itemRecord: (await anItem(vault, { secret: 'the secret' })).record }),
    'machine sharing requires an API secret',
  ],
])('seals nothing with %s', async (_what, change, refusal) => {
  const whole = { ...parties, session: vault.session, machineUid, itemRecord: secret.record, generation: 1 }
  await expect(createMachineEnvelope({ ...whole, ...(await change()) })).rejects.toThrow(refusal)
})
