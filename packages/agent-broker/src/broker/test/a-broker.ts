/*
 * Supplies the tests with sample items, a grant, a matching request and a broker whose parts all
 * answer from memory. The grant and the request agree on owner, agent, item and purpose, so a test
 * changes just the part it is about. The broker, its store and the grant share one fixed time.
 */
import {
  type AccessGrant,
  type AuthorityAdapter,
  type BrokerRequest,
  type CredentialUse,
  createGrant,
  MemoryGovernanceStore,
  type SecretMaterial,
  VaultAgentBroker,
  type VaultAgentBrokerOptions,
} from '../../index.ts'

export const NOW = '2026-03-01T12:00:00.000Z'

/**
 * The password has an umlaut, a quote mark and an ampersand, so its encoded forms differ from the
 * plain one. The origin has a path and a query, which a destination must not keep.
 */
export const login = {
  kind: 'login',
  username: 'ada',
  password: 'Grün & "geheim"',
  origin: 'https://shop.example/sign-in?from=home',
} satisfies SecretMaterial

export const apiSecret = {
  kind: 'api_secret',
  service: 'Weather',
  endpoint: 'https://api.weather.example:8443/v1',
  secret: 'sk-8f7d-3c21',
} satisfies SecretMaterial

export function aGrant(change: Partial<AccessGrant> = {}): AccessGrant {
  const target = { type: 'item', id: 'item-1' } as const
  const about = { id: 'grant-1', ownerUserId: 'ada', agentId: 'bot', target, purpose: 'Buy ink', now: NOW }
  // The change is laid over the finished grant, so a test can set states such as revoked or a
  // later revision.
  return { ...createGrant({ ...about, operations: ['USE'], maxUses: 3, approvalMode: 'none' }), ...change }
}

export function aRequest(change: Partial<BrokerRequest> = {}): BrokerRequest {
  const ids = { actorId: 'companion', initiatingUserId: 'ada', agentId: 'bot', runId: 'run-1', traceId: 'trace-1' }
  // The spaces in the purpose differ from the grant's "Buy ink", yet the request has to pass.
  return {
    grantId: 'grant-1',
    operation: 'USE',
    target: { type: 'item', id: 'item-1' },
    purpose: ' Buy  ink ',
    context: { ...ids, scope: { type: 'account', id: 'ada' } },
    ...change,
  }
}

interface World extends Partial<VaultAgentBrokerOptions> {
  grant?: Partial<AccessGrant>
  item?: SecretMaterial
}

/** A broker over the store in memory, beside a vault with one item. `uses` are those that reached the runtime. */
export async function aBroker({ grant, item = login, ...options }: World = {}) {
  const clock = () => new Date(NOW)
  const store = new MemoryGovernanceStore({ clock })
  await store.putGrant(aGrant(grant))

  const uses: CredentialUse[] = []
  const authority: AuthorityAdapter = { recheck: async () => ({ allowed: true, revision: 'session-7' }) }
  let lastId = 0
  const broker = new VaultAgentBroker({
    governance: store,
    authority,
    secretResolver: {
      describe: async () => (item.kind === 'secure_note' ? null : item),
      resolve: async () => item,
      edit: async () => ({}),
      share: async () => ({}),
    },
    runtime: {
      id: 'a-runtime',
      useCredential: async (use) => {
        uses.push(use)
        return { output: { used: true, status: 'filled' } }
      },
    },
    clock,
    // The first id is id-1. A successful use takes three: the started line, the receipt and the
    // last line.
    idFactory: () => `id-${++lastId}`,
    ...options,
  })

  return {
    broker,
    store,
    uses,
    /** What the log says: the kind of each event, in order. */
    log: async () => (await store.listAudit()).map(({ eventType }) => eventType),
    /** How often the grant was used. */
    usedCount: async () => (await store.getGrant('grant-1'))?.usedCount,
  }
}
