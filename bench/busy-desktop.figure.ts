/*
 * Sets up a vault server, a shop, a model provider, a relay and the desktop app on one machine,
 * and looks for the longest task while all of them are in use. The provider and the callers run in
 * worker threads, so that their work doesn't take time from the thread that is measured. Their
 * ports go into the desktop's start; the tokens and tickets that the desktop then hands out are
 * collected in arrays and sent to the callers in one message. Only after that does the typing
 * begin, and with it the measurement.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { createChromiumShell } from '../apps/desktop/chromium-shell/chromium-shell.ts'
import { createGatewayConfigLauncher } from '../apps/desktop/src/app-settings/launcher/gateway-config-launcher.ts'
import { createKeyGateway } from '../apps/desktop/src/gateway/key-gateway.ts'
import type { Sender } from '../apps/desktop/src/runtime/desktop-runtime.ts'
import { createShieldGatewayHost } from '../apps/desktop/src/shield/shield-gateway-host.ts'
import { startDesktop } from '../apps/desktop/src/start-desktop.ts'
import { aCertificateAuthority } from '../apps/server/test/certificates.ts'
import { freePort } from '../apps/server/test/free-port.ts'
import { BUILT_SITE, buildSite } from '../apps/web/host/built-site.ts'
import { anOwner } from '../journeys/support/an-owner.ts'
import { mailedCode } from '../journeys/support/mailed-code.ts'
import { PASSWORD } from '../journeys/support/person.ts'
import { startProgram } from '../journeys/support/program.ts'
import type { Callers } from './callers.worker.ts'
import { type Figure, longestTaskDuring } from './compare.ts'

const EMAIL = 'maya@example.org'
const ITEMS = 1000
const LINKS = 2000
const TEXT = 'The key to the harbour office lies with the neighbours. '.repeat(4)

/** A vault server and a relay that agents elsewhere can reach, with an owner who has a thousand items there. */
async function aBusyOwner(folder: string) {
  // One certificate for localhost serves the server's TLS listener, the relay and the shop alike,
  // which is why it is returned with the rest.
  const authority = await aCertificateAuthority()
  const identity = await authority.issue({ type: 'dns', value: 'localhost' })
  const fileOf = (name: keyof typeof identity) => {
    writeFileSync(join(folder, name), identity[name])
    return join(folder, name)
  }
  const [port, verifyPort] = [await freePort(), await freePort()]
  const program = await startProgram(join(import.meta.dirname, '../journeys/support/serve.ts'), {
    SITE: BUILT_SITE,
    PORT: String(port),
    ORVANE_TAVRA_DB: join(folder, 'vault.sqlite'),
    ORVANE_TAVRA_RELAY_VERIFY_TLS_CERT_FILE: fileOf('cert'),
    ORVANE_TAVRA_RELAY_VERIFY_TLS_KEY_FILE: fileOf('key'),
    ORVANE_TAVRA_RELAY_VERIFY_CA_FILE: fileOf('ca'),
    ORVANE_TAVRA_RELAY_VERIFY_LISTEN: `localhost:${verifyPort}`,
    ORVANE_TAVRA_RELAY_VERIFY_IDENTITY: 'DNS:localhost',
    TAVRA_CLOUD_TICKETS: '1',
  })
  const origin = `http://localhost:${port}`
  const { api, session } = await anOwner({ origin, mailedCode: (email) => mailedCode(origin, email) }, EMAIL)
  const [vaultId] = session.vaultIds()
  const key = { type: 'api_secret', title: 'Models', endpoint: 'https://api.openai.com', secret: 'sk-tidal-lantern' }
  const items = await Promise.all(
    Array.from({ length: ITEMS }, () => session.createItem(vaultId!, crypto.randomUUID(), key)),
  )
  // The items are made all at once but stored one after another, so the server has only one of
  // these writes to handle at a time. They all hold the same key, so the first can serve as the
  // provider key later.
  for (const item of items) await api.putItem(item)
  return { origin, keyId: items[0]!.id, identity, vault: `https://localhost:${verifyPort}`, stop: program.stop }
}

async function aShop(identity: { cert: string; key: string }) {
  const links = Array.from({ length: LINKS }, (_, n) => `<li><a href="/items/${n}">Item ${n}</a> for sale`)
  const page = `<!doctype html><title>Shop</title><ul>${links.join('')}</ul>`
  const server = createServer(identity, (_request, response) => {
    response.setHeader('content-type', 'text/html').end(page)
  })
  await once(server.listen(0, 'localhost'), 'listening')
  return { server, host: `localhost:${(server.address() as AddressInfo).port}` }
}

/**
 * Four answers of a model stream to AI apps, another one to an agent elsewhere, a second agent reads pages in the browser
 * that is there for agents, and the owner types into a note. Returns for how many milliseconds the main process, through
 * which the window reacts, was busy at a stretch.
 */
async function longestWaitMs(): Promise<number> {
  await buildSite()
  const folder = mkdtempSync(join(tmpdir(), 'bench-busy-desktop-'))
  const { origin, keyId, identity, vault, stop } = await aBusyOwner(folder)
  const shop = await aShop(identity)
  const provider = new Worker(new URL('./provider.worker.ts', import.meta.url))
  const callers = new Worker(new URL('./callers.worker.ts', import.meta.url), {
    workerData: { url: vault, ...identity },
  })
  // Each worker posts its port at the start. Both are listened to in the same step: awaiting one
  // before listening to the other could miss a message that came meanwhile, and wait forever.
  const [[providerPort], [relayPort]] = await Promise.all([once(provider, 'message'), once(callers, 'message')])

  const home = join(folder, 'home')
  mkdirSync(join(home, 'data/vault'), { recursive: true })
  // Written before the desktop starts, so that the benchmark's server is already chosen and
  // confirmed in its settings.
  const settings = { serverChoice: { mode: 'remote', url: origin }, serverConfirmed: true }
  writeFileSync(join(home, 'data/vault/desktop-settings.json'), JSON.stringify(settings))

  const apps: Callers['apps'] = []
  const tickets: string[] = []
  // Counts only by its identity: the unlock is dispatched with this object, and `isUnlockSender`
  // compares with `===`.
  const unlockWindow = {} as Sender
  let host!: ReturnType<typeof createShieldGatewayHost>
  const launcher = createGatewayConfigLauncher({ home })
  const shell = await createChromiumShell({ home, dataFolder: join(home, 'data') })
  const desktop = await startDesktop({
    runtime: shell.runtime,
    environment: {
      TAVRA_CLOUD_TICKETS: '1',
      TAVRA_AGENT_BROWSER: '1',
      TAVRA_CLOUD_RELAY_HOST: `localhost:${relayPort}`,
    },
    args: [],
    createShieldHost({ cloud, ...options }) {
      class TrustingSocket extends WebSocket {
        constructor(url: string, options?: object) {
          super(url, { ...options, ca: identity.ca, family: 4 })
        }
      }
      const copyProtected = async (ticket: string) => void tickets.push(ticket)
      const WebSocketImpl = TrustingSocket as typeof WebSocket
      host = createShieldGatewayHost({ ...options, cloud: { ...cloud!, copyProtected, WebSocketImpl } })
      return host
    },
    shieldHost: {
      launcher: {
        ...launcher,
        // Instead of configuring a real app, keeps the address and token that the app would get,
        // for the callers to use.
        write: async ({ baseUrl, token }) => void apps.push({ baseUrl: `${baseUrl}/openai`, token }),
      },
      promptUnlock: async () =>
        void (await host.dispatchUnlock(unlockWindow, 'signIn', { email: EMAIL, password: PASSWORD })),
      isUnlockSender: (event) => event === unlockWindow,
      gatewayFactory: (parts) =>
        createKeyGateway({
          ...parts,
          // Keeps only the path of the provider's URL and sends the request to the local worker,
          // so that these model calls don't leave the machine.
          upstream: (url, request) => fetch(`http://127.0.0.1:${providerPort}${new URL(url).pathname}`, request),
        }),
    },
  })

  const page = await shell.page('Orvane Tavra')
  await page.getByLabel('Email').fill(EMAIL)
  await page.getByLabel('Vault password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('button', { name: 'New item' }).click()
  const { contract } = host
  await contract.unlock()
  await contract.setProviderKey('openai', keyId)
  for (const app of ['opencode', 'codex', 'orvane-code']) await contract.connect({ app })
  // Three apps are connected, and the first one's access is used twice, which makes four streams.
  apps.push(apps[0]!)
  const cap = { kind: 'usd', amount: 1000 } as const
  await contract.createCloudTicket({
    label: 'Night build',
    provider: 'openai',
    models: ['gpt-5'],
    dailyCap: cap,
    lifetimeCap: cap,
    expiresInDays: 7,
    noPaidDefaultsConfirmed: false,
  })
  await contract.createBrowserSession({ allowedHosts: [shop.host], expiresInMinutes: 60 })
  // In the order in which they were created above: the cloud ticket for the key first, then the
  // one for the browser session.
  const [keyTicket, browserTicket] = tickets as [string, string]
  const notes = page.getByLabel('Notes')

  callers.postMessage({ apps, keyTicket, browserTicket, page: `https://${shop.host}/` } satisfies Callers)
  // The first calls load what they need.
  await wait(3000)
  // 224 characters at 40 ms each keep the typing going for about nine seconds, during which the
  // longest task is looked for.
  const value = await longestTaskDuring(() => notes.pressSequentially(TEXT, { delay: 40 }))

  // The callers stop first, because their endless loops would throw once the desktop no longer
  // answered. The folder goes last, after the program whose database lies in it.
  await callers.terminate()
  await desktop.quit()
  await shell.close()
  await provider.terminate()
  shop.server.closeAllConnections()
  shop.server.close()
  await stop()
  rmSync(folder, { recursive: true })
  return value
}

export const figures: Figure[] = [
  {
    name: 'desktop: milliseconds for which the main process is busy at a stretch while apps, agents and the owner work',
    limit: 50,
    measure: longestWaitMs,
  },
]
