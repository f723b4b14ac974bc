import { AccountClient, apiForSession, type IssuedSession } from '@orvane-tavra/web-core/accounts'
import { OrvaneTavraApi } from '@orvane-tavra/web-core/api'
import type { LiveItemRecord, SyncAnswer } from '@orvane-tavra/web-core/records'
import { unlockVault } from '@orvane-tavra/web-core/vault'
import { aVault } from '../../../../../../packages/web-core/test/a-vault.ts'
import type { startAccountServer } from '../../../../../server/test/account-server.ts'
import { createDesktopVaultFetch } from '../../transport/desktop-vault-fetch.ts'
import { createMainGatewayVault } from '../main-gateway-vault.ts'

type Server = Awaited<ReturnType<typeof startAccountServer>>
type Dependencies = Parameters<typeof createMainGatewayVault>[0]

const PASSWORD = 'Correct-horse-battery-7'

/** Somebody with an account and a vault on the server, signed in on the phone that made them. */
export async function anOwner(server: Server, email: string) {
  const accounts = new AccountClient({ baseUrl: server.url })
  await accounts.startSignup(email)
  const code = (await accounts.devCode(email)) ?? ''
  const signedIn = await accounts.finishSignup({ email, code, password: PASSWORD })
  const api = apiForSession(signedIn, { baseUrl: server.url })
  const phone = await aVault({ userId: signedIn.accountId, password: PASSWORD })
  await api.putKeyBundle(phone.keyBundle)
  await api.putVault(phone.vault)

  async function add(payload: object): Promise<LiveItemRecord> {
    const record = await phone.session.createItem(phone.vault.id, crypto.randomUUID(), payload)
    await api.putItem(record)
    return record
  }

  async function edit(record: LiveItemRecord, payload: object): Promise<LiveItemRecord> {
    const next = await phone.session.updateItem(record, payload)
    await api.putItem(next, record.revision)
    return next
  }

  /** How many devices are signed in, this phone among them. */
  async function countDevices(): Promise<number> {
    const { sessions } = await api.request<{ sessions: unknown[] }>('/api/auth/sessions')
    return sessions.length
  }

  return {
    ...phone,
    countDevices,
    email,
    signedIn,
    accounts,
    api,
    add,
    edit,
    credentials: { email, password: PASSWORD },
  }
}

/** What the main process's vault waits for. */
export type Step = 'login' | 'sync' | 'accept' | 'unlock' | 'authorise'

interface MainVaultOptions extends Partial<Dependencies> {
  /** Carries out each step. Tests let a lock or something else come in between. */
  onStep?: <Answer>(step: Step, run: () => Answer) => Answer
}

/** The vault of the main process, with everything by which it reaches the server. */
export function aMainVault(server: Server, { onStep = (_step, run) => run(), ...changes }: MainVaultOptions = {}) {
  const transport = createDesktopVaultFetch({ origin: server.url })
  const accounts = new AccountClient({ baseUrl: server.url, fetchImpl: transport })
  const login = accounts.login.bind(accounts)
  accounts.login = (credentials) => onStep('login', () => login(credentials))
  const watermark = aWatermark()

  function makeApi({ sessionToken: token, accountId: userId }: IssuedSession) {
    const api = new OrvaneTavraApi({ baseUrl: server.url, token, userId, fetchImpl: transport })
    const sync = api.sync.bind(api)
    api.sync = (...question) => onStep('sync', () => sync(...question))
    return api
  }

  const vault = createMainGatewayVault({
    accounts,
    makeApi,
    // Derives the password's key here, which is quicker for the weak one of the tests.
    unlockVault: (password, keyBundle, vaults, { adapter } = {}) =>
      onStep('unlock', () => unlockVault(password, keyBundle, vaults, { adapter })),
    validateSnapshot: (ownerId, feed) => onStep('accept', () => watermark.validateSnapshot(ownerId, feed)),
    authorizeUse: () => onStep('authorise', () => true),
    authorizeLogin: () => true,
    onLock: () => transport.cancelAll(),
    clock: server.clock.now,
    ...changes,
  })
  return { vault, watermark, transport, accounts }
}

/** Like the durable watermark, but in memory: one older or missing record, and no feed is accepted any more. */
export function aWatermark() {
  let seen = new Map<string, number>()
  const watermark = { hasStopped: false, feeds: 0, validateSnapshot }

  async function validateSnapshot(_ownerId: string, { changes }: SyncAnswer) {
    // The durable one takes as long to store what it has seen.
    await new Promise((resolve) => setTimeout(resolve, 5 * Math.random()))
    const latest = new Map(changes.map(({ entityType, entityId, revision }) => [`${entityType}:${entityId}`, revision]))
    watermark.feeds++
    watermark.hasStopped ||= [...seen].some(([key, revision]) => (latest.get(key) ?? 0) < revision)
    if (watermark.hasStopped) throw new Error('older data')
    seen = latest
    return true
  }
  return watermark
}
