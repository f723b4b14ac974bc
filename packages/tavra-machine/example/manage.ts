/**
 * Shows the owner's machines with their last uses, and stops them. What has to end comes first: it needs the sign-in, but
 * no vault that opens. docs/machines.md shows how.
 */
import { parseArgs } from 'node:util'
import type { OrvaneTavraApi } from '@orvane-tavra/web-core'
import { asOwner, endWithSentence, findSecret, OWNER_OPTIONS, say, withOpenVault } from './as-owner.ts'

/** Of what the server says of a machine, the part that is shown. */
interface Machine {
  machineUid: string
  label: string
  revokedAt: string | null
  /** Null once the machine's token was revoked. */
  expiresAt: string | null
}

/** Each use has two events, or one while its result is missing. */
const SHOWN_EVENTS = 20

await manage().catch(endWithSentence)

async function manage() {
  const { values: given } = parseArgs({
    options: {
      ...OWNER_OPTIONS,
      'stop-all': { type: 'boolean' },
      /** The uid of a machine. */
      revoke: { type: 'string' },
      /** The title of an API secret, and the uid of the machine that may no longer use it. */
      'take-back': { type: 'string' },
      from: { type: 'string', default: '' },
    },
  })
  const { revoke, from, 'take-back': title } = given

  await asOwner(given, async (owner) => {
    const { api } = owner
    if (given['stop-all']) {
      await api.stopAllAgents()
      say('All agents and machines are stopped.')
    }
    if (revoke !== undefined) {
      const { machineUid, label } = await findMachine(api, revoke)
      await api.request(`/api/machines/${machineUid}/revoke`, { method: 'POST' })
      say(`${label} is revoked. Replace the secrets that it could use.`)
    }
    await withOpenVault(owner, async (vault) => {
      if (title !== undefined) {
        const { machineUid, label } = await findMachine(api, from)
        const { id } = findSecret(vault, title).record
        await api.request(`/api/machines/${machineUid}/grants/${id}`, { method: 'DELETE' })
        say(`${label} can no longer use ${title}. Replace this secret if the machine may have kept it.`)
      }
      const titles = new Map(vault.decryptedItems.map(({ record, payload }) => [record.id, payload.title]))
      say(...(await describeMachines(api, titles)))
    })
  })
}

async function describeMachines(api: OrvaneTavraApi, titles: ReadonlyMap<string, unknown>): Promise<string[]> {
  const lines: string[] = []
  for (const machine of await listMachines(api)) {
    lines.push('', `${machine.label}, ${machine.machineUid}: ${stateOf(machine)}`)
    for (const event of await api.listAgentAudit(SHOWN_EVENTS, { agent: machine.machineUid })) {
      lines.push(`  ${event.createdAt}  ${event.status}  ${titles.get(event.targetId) ?? event.targetId}`)
    }
  }
  return lines.length > 0 ? lines : ['You have no machines.']
}

function stateOf({ revokedAt, expiresAt }: Machine): string {
  if (revokedAt) return `revoked at ${revokedAt}`
  return expiresAt ? `can work until ${expiresAt}` : 'stopped'
}

async function findMachine(api: OrvaneTavraApi, machineUid: string): Promise<Machine> {
  const found = (await listMachines(api)).find((machine) => machine.machineUid === machineUid)
  if (!found) throw new Error(`You have no machine "${machineUid}". Name it as the list does: "mach_…".`)
  return found
}

async function listMachines(api: OrvaneTavraApi): Promise<Machine[]> {
  const { records } = await api.request<{ records: Machine[] }>('/api/machines')
  return records
}
