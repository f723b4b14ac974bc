/**
 * The only owner of a key gateway.
 *
 * It hands on what the gateway does, and connects an app in one step: a connection of its own, and its token in the app's
 * settings. The token goes nowhere else. Whoever asks for that never names a key, an address or a file.
 *
 * Built with nothing, it has no vault, so nobody can be connected. The window's older calls get their answers from such a one.
 */
import { isWithin } from '../../lib/plain-records.ts'
import type { GatewayApp, KeyProvider } from '../apps-and-providers.ts'
import { connectionPolicy, type GatewayConnectionPolicy } from '../connections/connection-policy.ts'
import { type CloudCalls, createKeyGateway, type KeyGatewayOptions } from '../key-gateway.ts'

/** What has to stand in an app's settings. */
export interface AppConfig {
  app: GatewayApp
  providers: readonly KeyProvider[]
  baseUrl: string
  token: string
  /** Whether the vault that the connection belongs to is still unlocked. Asked around the moment of writing. */
  validateSession: () => boolean
}

export interface KeyGatewayControllerOptions<Cloud extends CloudCalls = CloudCalls>
  extends Pick<
    KeyGatewayOptions<Cloud>,
    'vault' | 'budgetLedger' | 'auditLedger' | 'flowPolicy' | 'listener' | 'makeCloudAdmission'
  > {
  /** Writes the settings of an app. It may fail with a `code`. */
  configWriter?: (config: AppConfig) => unknown
  gatewayFactory?: typeof createKeyGateway<Cloud>
}

const MAX_LINE = 1_000_000

export function createKeyGatewayController<Cloud extends CloudCalls = CloudCalls>({
  configWriter,
  gatewayFactory = createKeyGateway,
  ...parts
}: KeyGatewayControllerOptions<Cloud> = {}) {
  const gateway = gatewayFactory(parts)
  let start: Promise<string> | null = null
  let stopped: Promise<unknown> = Promise.resolve()

  /** Everybody who asks for the listener while it starts or runs gets the same one. */
  function listen(): Promise<string> {
    if (start) return start
    const starting = stopped.then(gateway.listen)
    start = starting
    starting.catch(() => {
      if (start === starting) start = null
    })
    return starting
  }

  /** The next start waits for this. */
  async function stopListener(): Promise<void> {
    const stopping = Promise.allSettled([stopped, start]).then(gateway.stop)
    start = null
    stopped = stopping.catch(() => {})
    await stopping
  }

  async function connect(policy: GatewayConnectionPolicy) {
    if (!parts.vault || !configWriter) throw new Error('Main-process vault integration is not available yet.')
    if (!parts.vault.isUnlocked()) throw new Error('Unlock Tavra first.')
    const owner = gateway.context()
    function validateSession() {
      const now = gateway.context()
      return owner !== null && now?.ownerId === owner.ownerId && now.generation === owner.generation
    }

    const baseUrl = await listen()
    if (!validateSession()) throw sessionChanged()
    const { id, token } = await gateway.register(policy)
    const { app, providers } = connectionPolicy(policy)
    try {
      if (!validateSession()) throw sessionChanged()
      await configWriter({ app, providers, baseUrl, token, validateSession })
      if (!validateSession()) throw sessionChanged()
    } catch (error) {
      gateway.discardRegistration(id)
      throw new AppConfigError(error)
    }
    return { id, app, status: 'connected' as const }
  }

  const { providers, apps, activity, auditStatus, invalidateUses, lock, close, isPaused } = gateway
  const { revoke, setPaused, setCap, update, cloud: cloudAdmission } = gateway
  return {
    cloudAdmission,
    providers,
    apps,
    activity,
    auditStatus,
    invalidateUses,
    lock,
    close,
    isPaused,
    revoke,
    setPaused,
    setCap,
    update,
    listen,
    get listening() {
      return start !== null
    },
    stopListener,
    connect,
  }
}

function sessionChanged() {
  return new Error('Vault session changed.')
}

/** Tells of a failure only what can't be a secret: its code, and the lines of older settings that are in the way. */
class AppConfigError extends Error {
  readonly code?: string
  readonly lines?: [number, number]

  constructor(cause: unknown) {
    super('App configuration was not saved. The new connection has been revoked.')
    const { code, lines } = (cause ?? {}) as { code?: unknown; lines?: unknown }
    if (typeof code !== 'string' || !/^[a-z0-9_]{1,64}$/.test(code)) return
    this.code = code
    if (code === 'codex_legacy_config' && areLines(lines)) this.lines = [...lines]
  }
}

function areLines(value: unknown): value is [number, number] {
  if (!Array.isArray(value) || value.length !== 2) return false
  const [first, last] = value
  return isWithin(first, MAX_LINE) && isWithin(last, MAX_LINE, first)
}
