/** The road of cloud tickets: relay, the owner's PC and the agent's command, each a program of its own like the vault server. */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import { onTestFinished } from 'vitest'
import { KEY_PROVIDERS } from '../../apps/desktop/src/gateway/apps-and-providers.ts'
import { freePort } from '../../apps/server/test/free-port.ts'
import type { aRemoteVault } from './a-remote-vault.ts'
import { anOwner } from './an-owner.ts'
import type { PcCall, PcSettings } from './pc.ts'
import { PASSWORD } from './person.ts'
import { startProgram } from './program.ts'

const ROOT = join(import.meta.dirname, '../..')
const EMAIL = 'maya@example.org'

type RemoteVault = Awaited<ReturnType<typeof aRemoteVault>>

export async function startRelay({ relaySettings }: RemoteVault) {
  const host = `127.0.0.1:${await freePort()}`
  const file = join(ROOT, 'apps/relay/src/main.ts')
  const relay = await startProgram(file, { ...relaySettings, TAVRA_RELAY_LISTEN: host }, { greeting: 'listening on' })
  onTestFinished(relay.stop)
  return { ...relay, host }
}

interface PcOptions extends Pick<PcSettings, 'folder' | 'relayHost' | 'provider'> {
  vault: RemoteVault
}

/** The PC of somebody who has a key of each provider in the vault. It is unlocked. */
export async function startPc({ vault, ...options }: PcOptions) {
  const { api, session } = await anOwner(vault, EMAIL)
  const credentials = { email: EMAIL, password: PASSWORD }
  const settings: PcSettings = { ...options, vault: vault.origin, credentials }
  const program = await startProgram(
    join(import.meta.dirname, 'pc.ts'),
    { PC: JSON.stringify(settings), NODE_EXTRA_CA_CERTS: vault.authority.file },
    { greeting: 'The PC is there.' },
  )
  onTestFinished(program.kill)

  /** Calls what the owner's page calls, and returns the ticket that was copied last. */
  async function call(method: string, ...input: unknown[]) {
    program.program.send({ method, input } satisfies PcCall)
    const [{ copied, error }] = await once(program.program, 'message')
    if (error) throw new Error(error)
    return copied as string
  }

  await call('unlock')
  for (const id of ['openai', 'anthropic'] as const) {
    const key = { type: 'api_secret', title: id, service: id, endpoint: KEY_PROVIDERS[id], secret: 'sk-Tidal-Lantern' }
    const item = await session.createItem(session.vaultIds()[0]!, crypto.randomUUID(), key)
    await api.putItem(item)
    await call('setProviderKey', id, item.id)
  }

  /** Returns a new ticket, as it is copied. */
  function makeTicket(request: Pick<CloudTicketRequest, 'provider' | 'models'> & Partial<CloudTicketRequest>) {
    return call('createCloudTicket', {
      label: 'Night build',
      dailyCap: { kind: 'usd', amount: 1 },
      lifetimeCap: { kind: 'usd', amount: 1 },
      expiresInDays: 1,
      noPaidDefaultsConfirmed: false,
      ...request,
    })
  }

  /** What the PC has written down of its tickets' limits. */
  const budget = () => JSON.parse(readFileSync(join(options.folder, 'shield-budget.json'), 'utf8'))

  async function restart() {
    await program.restart()
    await call('unlock')
  }
  return { makeTicket, budget, kill: program.kill, restart }
}

/** The command on the agent's machine, with its ticket. Its address stays the same. */
export async function startAgent(vault: RemoteVault, ticket: string) {
  const port = await freePort()
  const command = await startProgram(
    join(ROOT, 'packages/tavra-agent/src/tavra-agent.ts'),
    { TICKET: ticket, NODE_EXTRA_CA_CERTS: vault.authority.file },
    { args: ['--ticket-env', 'TICKET', '--port', String(port)], greeting: 'listening on' },
  )
  onTestFinished(command.kill)
  return { ...command, url: `http://127.0.0.1:${port}` }
}
