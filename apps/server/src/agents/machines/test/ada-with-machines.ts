/*
 * Builds fixtures for tests of machines: an enrolled machine with its token, and the grants that
 * let it use an item. `adaWithMachines` runs on the store, signer and clock of `adaWithAgents`, so
 * agents and machines in one test share their data and their time. The two record builders use the
 * same key ids, so that an envelope names the key in the machine's own record.
 */
import type { ItemKeyEnvelope, MachinePublicKeyRecord } from '@orvane-tavra/web-core/records'
import { ADA, adaWithAgents } from '../../uses/test/ada-with-agents.ts'
import { Machines } from '../machines.ts'

const MACHINE_KEY = `sha256:${'1'.repeat(64)}`
const ADAS_KEY = `sha256:${'2'.repeat(64)}`

/** Ada with her vaults, and as many machines as a test gives her. */
export function adaWithMachines() {
  const { clock, store, signer, uses } = adaWithAgents()
  const machines = new Machines({ store, signer, now: clock.now })

  function aMachine(over: object = {}) {
    const enrolment = { environment: 'build', label: 'Build server', publicKeyRecord: aPublicKeyRecord(), ...over }
    const { machineUid, token } = machines.create(ADA, enrolment)
    // The principal comes from authenticating with the new token, so tests get what `machines`
    // makes of it, not one built by hand.
    return { machineUid, token, principal: machines.authenticate(token) }
  }

  /** Lets the machine use an item. */
  function grant(machineUid: string, { itemId = 'login-1', dailyLimit = 50 } = {}) {
    // The item id goes in twice, as an argument and inside the envelope, so that the two agree.
    machines.grant(ADA, machineUid, itemId, { ...aGrantRequest(machineUid, { itemId }), dailyLimit })
  }

  /** A machine that may use "login-1". */
  function aGrantedMachine(over?: object) {
    const machine = aMachine(over)
    grant(machine.machineUid)
    return machine
  }

  return { clock, store, signer, uses, machines, aMachine, grant, aGrantedMachine }
}

/** The server never looks at signatures, so any base64 will do. */
export function aPublicKeyRecord(over: Partial<MachinePublicKeyRecord> = {}): MachinePublicKeyRecord {
  return {
    kind: 'machinePublicKey',
    version: 1,
    ownerUserId: 'ada',
    environment: 'build',
    keyId: MACHINE_KEY,
    hpkePublicKey: 'cHVibGlj',
    signerKeyId: ADAS_KEY,
    signature: 'c2lnbmVk',
    ...over,
  }
}

export function aGrantRequest(machineUid: string, over: Partial<ItemKeyEnvelope> = {}) {
  const envelopeRecord: ItemKeyEnvelope = {
    kind: 'itemKeyEnvelope',
    version: 1,
    itemId: 'login-1',
    vaultId: 'home',
    ownerUserId: 'ada',
    recipientUserId: machineUid,
    recipientKeyId: MACHINE_KEY,
    generation: 1,
    signerKeyId: ADAS_KEY,
    encapsulatedSecret: 'c2VhbGVk',
    ciphertext: 'c2VhbGVk',
    signature: 'c2lnbmVk',
    ...over,
  }
  // `over` reaches only the envelope. With `{ generation: 2 }` the request around it still says 1.
  return { vaultId: 'home', mode: 'allowed', envelopeRecord, generation: 1 }
}
