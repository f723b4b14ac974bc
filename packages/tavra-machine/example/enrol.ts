/**
 * Enrols a machine and lets it use one API secret. The owner runs this on their own device, since it opens their vault.
 * It asks for the vault password, and writes the machine's settings to standard output. docs/machines.md shows how.
 */
import { readFileSync } from 'node:fs'
import { createInterface } from 'node:readline/promises'
import { Writable } from 'node:stream'
import { parseArgs } from 'node:util'
import {
  createMachineEnvelope,
  decryptItemRecords,
  machinePublicKeyRecord,
  reduceSyncChanges,
  unlockVault,
} from '@orvane-tavra/web-core'
import { AccountClient, apiForSession } from '@orvane-tavra/web-core/accounts'
import type { SharingIdentity } from '@orvane-tavra/web-core/records'
import { assertRecipientKey } from '@orvane-tavra/web-core/sharing'
import { ensureSharingIdentity } from '@orvane-tavra/web-core/sharing-workflow'

const { values: given } = parseArgs({
  options: {
    server: { type: 'string', default: 'http://localhost:4173' },
    email: { type: 'string', default: '' },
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

const machinePublicIdentity: SharingIdentity = JSON.parse(readFileSync(given.machine, 'utf8').split('\n')[0]!)
await assertRecipientKey(machinePublicIdentity, given.fingerprint)

const terminal = createInterface({
  input: process.stdin,
  // Shows nothing of what is typed.
  output: new Writable({ write: (_text, _encoding, done) => done() }),
  terminal: true,
})
const password = await ask('Vault password: ')
const accounts = new AccountClient({ baseUrl: given.server })
const answer = await accounts.login({ email: given.email, password })
const signedIn =
  'sessionToken' in answer
    ? answer
    : await accounts.finishTwoFactor(answer.challengeToken, await ask('Code for two-step sign-in: '))
terminal.close()

const api = apiForSession(signedIn, { baseUrl: given.server })
const keyBundle = await api.getKeyBundle()
if (!keyBundle) throw new Error('This account has no vault yet.')
const { changes } = await api.sync()
const vaultRecords = changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
const session = await unlockVault(password, keyBundle, vaultRecords, { adapter: 'js' })
try {
  const decryptedItems = await decryptItemRecords(session, [...reduceSyncChanges({}, changes).items.values()])
  const secrets = decryptedItems.filter(
    ({ payload }) => payload.type === 'api_secret' && payload.title === given.secret,
  )
  const [secret] = secrets
  if (!secret || secrets.length > 1) throw new Error(`There are ${secrets.length} API secrets with this title.`)
  const owner = await ensureSharingIdentity({ api, session, decryptedItems })

  const parties = { ownerPrivateIdentity: owner.privateIdentity, machinePublicIdentity }
  const { environment, label } = given
  const publicKeyRecord = await machinePublicKeyRecord({ ...parties, environment })
  const { machineUid, token } = await send<{ machineUid: string; token: string }>('POST', '/api/machines', {
    environment,
    label,
    publicKeyRecord,
  })

  const { id: itemId, vaultId } = secret.record
  const generation = 1
  const envelopeRecord = await createMachineEnvelope({
    ...parties,
    session,
    machineUid,
    itemRecord: secret.record,
    generation,
  })
  const grant = { vaultId, mode: 'allowed', envelopeRecord, generation, dailyLimit: Number(given['uses-a-day']) }
  await send('PUT', `/api/machines/${machineUid}/grants/${itemId}`, grant)

  console.log(`TAVRA_SERVER=${given.server}
TAVRA_MACHINE_TOKEN=${token}
TAVRA_MACHINE_OWNER='${JSON.stringify(owner.publicRecord)}'
SECRET_ITEM=${itemId}`)
} finally {
  session.lock()
  await accounts.logout(signedIn.sessionToken)
}

function ask(question: string): Promise<string> {
  process.stderr.write(question)
  return terminal.question('').finally(() => process.stderr.write('\n'))
}

function send<Answer>(method: string, path: string, body: object): Promise<Answer> {
  return api.request(path, { method, body: JSON.stringify(body) })
}
