/** The road of cloud tickets: vault server, relay, the owner's PC and the agent's command, each a program of its own. */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CloudTicketRequest } from '@orvane-tavra/desktop-bridge'
import { onTestFinished } from 'vitest'
import { KEY_PROVIDERS } from '../../apps/desktop/src/gateway/apps-and-providers.ts'
import { aCertificateAuthority } from '../../apps/server/test/certificates.ts'
import { freePort } from '../../apps/server/test/free-port.ts'
import { anOwner } from './an-owner.ts'
import type { PcCall, PcSettings } from './pc.ts'
import { PASSWORD } from './person.ts'
import { startProgram } from './program.ts'
import { startVault } from './running-vault.ts'

const ROOT = join(import.meta.dirname, '../..')
const EMAIL = 'maya@example.org'
const RELAY_NAME = 'relay.example'

/** A vault server that others can reach and its relay, with certificates of one authority. */
export async function aVaultAndRelay() {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const authority = await aCertificateAuthority()
  const { cert, key, ca } = await authority.issue(
    { type: 'ip', value: '127.0.0.1' },
    { type: 'dns', value: RELAY_NAME },
  )
  const [CERT, KEY, CA] = Object.entries({ cert, key, ca }).map(([name, pem]) => {
    const file = join(folder, name)
    writeFileSync(file, pem)
    return file
  }) as [string, string, string]

  const [verifyPort, relayPort] = [await freePort(), await freePort()]
  const vault = await startVault({
    TAVRA_CLOUD_TICKETS: '1',
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: `127.0.0.1:${verifyPort}`,
    ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: CERT,
    ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE: KEY,
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: CA,
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: `DNS:${RELAY_NAME}`,
  })
  onTestFinished(vault.stop)
  const relayHost = `127.0.0.1:${relayPort}`
  const relay = await startProgram(
    join(ROOT, 'apps/relay/src/main.ts'),
    {
      TAVRA_RELAY_LISTEN: relayHost,
      TAVRA_RELAY_TLS_CERT_FILE: CERT,
      TAVRA_RELAY_TLS_KEY_FILE: KEY,
      TAVRA_RELAY_VAULT: `https://127.0.0.1:${verifyPort}`,
      TAVRA_RELAY_VAULT_CA_FILE: CA,
      TAVRA_RELAY_CLIENT_CERT_FILE: CERT,
      TAVRA_RELAY_CLIENT_KEY_FILE: KEY,
    },
    { greeting: 'listening on' },
  )
  onTestFinished(relay.stop)
  return { folder, vault, relay, relayHost, ca, caFile: CA }
}

type Road = Awaited<ReturnType<typeof aVaultAndRelay>>

/** The PC of somebody who has a key of each provider in the vault. It is unlocked. */
export async function aPc({ folder, vault, relayHost, caFile }: Road, provider: { url: string }) {
  const { api, session } = await anOwner(vault, EMAIL)
  const settings: PcSettings = {
    home: folder,
    vault: vault.origin,
    relayHost,
    provider: provider.url,
    credentials: { email: EMAIL, password: PASSWORD },
  }
  const program = await startProgram(
    join(import.meta.dirname, 'pc.ts'),
    { PC: JSON.stringify(settings), NODE_EXTRA_CA_CERTS: caFile },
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
  const budget = () => JSON.parse(readFileSync(join(folder, 'shield-budget.json'), 'utf8'))

  async function restart() {
    await program.restart()
    await call('unlock')
  }
  return { makeTicket, budget, kill: program.kill, restart }
}

/** The command on the agent's machine, with its ticket. Its address stays the same. */
export async function anAgent({ caFile }: Road, ticket: string) {
  const port = await freePort()
  const command = await startProgram(
    join(ROOT, 'packages/tavra-agent/src/tavra-agent.ts'),
    { TICKET: ticket, NODE_EXTRA_CA_CERTS: caFile },
    { args: ['--ticket-env', 'TICKET', '--port', String(port)], greeting: 'listening on' },
  )
  onTestFinished(command.kill)
  return { ...command, url: `http://127.0.0.1:${port}` }
}
