/**
 * Enrols a machine and lets it use one API secret. The owner runs this on their own device, since it opens their vault.
 * It asks for the vault password, and writes the machine's settings to standard output. docs/machines.md shows how.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import { createMachineEnvelope, machinePublicKeyRecord } from '@orvane-tavra/web-core'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { assertRecipientKey, publicSharingIdentityFromPrivate } from '@orvane-tavra/web-core/sharing'
import { ensureSharingIdentity } from '@orvane-tavra/web-core/sharing-workflow'
import { asOwner, endWithSentence, findSecret, OWNER_OPTIONS, withOpenVault } from './as-owner.ts'

const STANDARD_OUTPUT = 1
const MACHINE_TOKEN = /^ot_tok_[\w-]+$/

await enrol().catch(endWithSentence)

async function enrol() {
  const { values: given } = parseArgs({
    options: {
      ...OWNER_OPTIONS,
      /** What the machine printed when it made its keys. */
      machine: { type: 'string', default: '' },
      /** The fingerprint as the machine showed it, so that nobody can slip in another key on the way. */
      fingerprint: { type: 'string', default: '' },
      /** What the owner calls the machine. */
      label: { type: 'string', default: 'Build server' },
      environment: { type: 'string', default: 'build' },
      /** The title of the API secret. */
      secret: { type: 'string', default: '' },
      'uses-a-day': { type: 'string', default: '50' },
    },
  })
  const { server, environment, label } = given
  const dailyLimit = Number(given['uses-a-day'])
  if (!Number.isInteger(dailyLimit) || dailyLimit < 1) throw new Error('--uses-a-day must be a whole number from 1.')
  const machinePublicIdentity = newestKeyIn(given.machine)
  await assertRecipientKey(machinePublicIdentity, given.fingerprint)

  await asOwner(given, (owner) =>
    withOpenVault(owner, async (vault) => {
      const { api } = owner
      const itemRecord = findSecret(vault, given.secret)
      const { privateIdentity: ownerPrivateIdentity } = await ensureSharingIdentity({ api, ...vault })
      const parties = { ownerPrivateIdentity, machinePublicIdentity }
      const publicKeyRecord = await machinePublicKeyRecord({ ...parties, environment })
      const { machineUid, token } = await api.request<{ machineUid: string; token: string }>('/api/machines', {
        method: 'POST',
        body: JSON.stringify({ environment, label, publicKeyRecord }),
      })

      try {
        // A token with a second line could set the options of Node, and so run a program on the machine.
        if (!MACHINE_TOKEN.test(token)) throw new Error("The server's answer holds no machine token.")
        const { session } = vault
        const { id: itemId, vaultId } = itemRecord
        const generation = 1
        const envelopeRecord = await createMachineEnvelope({ ...parties, session, machineUid, itemRecord, generation })
        await api.request(`/api/machines/${machineUid}/grants/${itemId}`, {
          method: 'PUT',
          body: JSON.stringify({ vaultId, mode: 'allowed', envelopeRecord, generation, dailyLimit }),
        })
        const settings = `TAVRA_SERVER=${server}
TAVRA_MACHINE_TOKEN=${token}
TAVRA_MACHINE_OWNER='${JSON.stringify(publicSharingIdentityFromPrivate(ownerPrivateIdentity))}'
SECRET_ITEM=${itemId}
`
        // Unlike `console.log`, this fails here when the disk is full.
        writeFileSync(STANDARD_OUTPUT, settings)
      } catch (error) {
        // Nobody has seen the token of this machine.
        await api.request(`/api/machines/${machineUid}/revoke`, { method: 'POST' })
        throw error
      }
    }),
  )
}

/** Returns the last key in the file. The machine adds a line for each that it makes, and has only the newest. */
function newestKeyIn(path: string): SharingIdentity {
  const key = readFileSync(path, 'utf8')
    .split('\n')
    .findLast((line) => line.startsWith('{'))
  if (!key) throw new Error(`There is no machine's key in ${path}.`)
  return JSON.parse(key)
}
