/**
 * Enrols a machine and lets it use one API secret. The owner runs this on their own device, since it opens their vault.
 * It asks for the vault password, and writes the machine's settings to standard output. docs/machines.md shows how.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import {
  createMachineEnvelope,
  type DecryptedItem,
  machinePublicKeyRecord,
  previousSecrets,
} from '@orvane-tavra/web-core'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { assertRecipientKey, publicSharingIdentityFromPrivate } from '@orvane-tavra/web-core/sharing'
import { ensureSharingIdentity, readWithoutPreviousSecrets } from '@orvane-tavra/web-core/sharing-workflow'
import { asOwner, endWithSentence, findSecret, OWNER_OPTIONS, withOpenVault } from './as-owner.ts'

const STANDARD_OUTPUT = 1
const MACHINE_UID = /^mach_[a-z2-7]{26}$/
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
      const item = findSecret(vault, given.secret)
      await confirmSecret(item, owner.ask)
      const { privateIdentity: ownerPrivateIdentity } = await ensureSharingIdentity({ api, ...vault })
      const parties = { ownerPrivateIdentity, machinePublicIdentity }
      const publicKeyRecord = await machinePublicKeyRecord({ ...parties, environment })
      const { id: itemId, vaultId } = item.record
      const settings =
        setting('TAVRA_SERVER', server) +
        setting('TAVRA_MACHINE_OWNER', JSON.stringify(publicSharingIdentityFromPrivate(ownerPrivateIdentity))) +
        setting('SECRET_ITEM', itemId)
      const { machineUid, token } = await api.request<{ machineUid: string; token: string }>('/api/machines', {
        method: 'POST',
        body: JSON.stringify({ environment, label, publicKeyRecord }),
      })
      if (!MACHINE_UID.test(machineUid)) throw new Error("The server's answer names no machine.")

      try {
        if (!MACHINE_TOKEN.test(token)) throw new Error("The server's answer holds no machine token.")
        const { session } = vault
        const { items } = await readWithoutPreviousSecrets(
          {
            api,
            session,
            confirmedItems: [item],
            // Said at once, since it stays true if the rest fails.
            onDeleted: () => console.error('What the secret was before is deleted.'),
          },
          ({ id }) => id === itemId,
        )
        const itemRecord = items.get(itemId)
        if (!itemRecord || itemRecord.deleted) throw new Error('This API secret was deleted on another device.')
        const generation = 1
        const envelopeRecord = await createMachineEnvelope({ ...parties, session, machineUid, itemRecord, generation })
        await api.request(`/api/machines/${machineUid}/grants/${itemId}`, {
          method: 'PUT',
          body: JSON.stringify({ vaultId, mode: 'allowed', envelopeRecord, generation, dailyLimit }),
        })
        // Unlike `console.log`, this fails here when the disk is full.
        writeFileSync(STANDARD_OUTPUT, settings + setting('TAVRA_MACHINE_TOKEN', token))
      } catch (error) {
        // Nobody has seen the token of this machine. So what has failed first is the one thing to tell.
        await api.request(`/api/machines/${machineUid}/revoke`, { method: 'POST' }).catch(() => {})
        throw error
      }
    }),
  )
}

/**
 * Returns a line of the machine's settings. Node and shells read them. With a second line, a value could set the options of
 * Node, and with a quote, it could hold a command for the shell: both would run a program on the machine.
 */
function setting(name: string, value: string): string {
  if (/^[\w.:/-]+$/.test(value)) return `${name}=${value}\n`
  if (/['\p{C}\p{Zl}\p{Zp}]/u.test(value)) throw new Error(`${name} holds a character that no setting may have.`)
  return `${name}='${value}'\n`
}

/** A machine gets the whole item. So what the secret was before has to go, and only the owner knows whether it may. */
async function confirmSecret({ payload }: DecryptedItem, ask: (question: string) => Promise<string>) {
  const { length } = previousSecrets(payload)
  if (length === 0) return
  const previous = length === 1 ? 'its previous value' : `${length} previous values`
  const answer = await ask(
    `This API secret still keeps ${previous}, which no machine may get.
Have you used the new one, and does it work? "yes" deletes what was there before for good: `,
  )
  if (answer.trim().toLowerCase() !== 'yes') {
    throw new Error('Nothing was changed. Use the new secret once, and enrol the machine when you know that it works.')
  }
}

/** Returns the last key in the file. The machine adds a line for each that it makes, and has only the newest. */
function newestKeyIn(path: string): SharingIdentity {
  const key = readFileSync(path, 'utf8')
    .split('\n')
    .findLast((line) => line.startsWith('{'))
  if (!key) throw new Error(`There is no machine's key in ${path}.`)
  return JSON.parse(key)
}
