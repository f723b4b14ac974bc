/**
 * The host of Shield, put together from its parts.
 *
 * Between them lies one rule: everything that an app can use belongs to an unlocked vault, and ends with it.
 */
import { isAbsolute, join } from 'node:path'
import type { ShieldBrowserMethods, ShieldGatewayMethods } from '@orvane-tavra/desktop-bridge'
import { createDurableRowsStore, createTurns } from '@orvane-tavra/durable-rows'
import { createOwnerQueue } from '../agent-browser/owner/owner-queue.ts'
import { createGatewayListener } from '../gateway/requests/gateway-listener.ts'
import { giveWay } from '../lib/give-way.ts'
import type { CloudEndReason } from '../lock/desktop-lock.ts'
import type { Sender } from '../runtime/desktop-runtime.ts'
import { createAccessMethods } from './access/access-methods.ts'
import { createAccessSwitch } from './access/access-switch.ts'
import { createAppConfigs } from './app-configs.ts'
import { createBrowserMethods } from './browser/browser-methods.ts'
import { createCloudTicketMethods } from './cloud/cloud-ticket-methods.ts'
import { createInstallId } from './cloud/install-id.ts'
import { createFlowPolicies } from './flow-policies/flow-policies.ts'
import { createFlowPolicyMethods } from './flow-policies/flow-policy-methods.ts'
import { createVaultOwner } from './owner/vault-owner.ts'
import { createKeyChoice } from './provider-keys/choose-provider-key.ts'
import { createVaultRuntimes } from './runtimes/vault-runtimes.ts'
import { refuse, tellingSentences } from './sentences/shield-error.ts'
import { createShieldSettings, isOfApp } from './settings/shield-settings.ts'
import type { ShieldHost, ShieldHostOptions, VaultCore } from './shield-host.ts'
import type { CloudOffer, ShieldParts, UnlockedOwner } from './shield-parts.ts'
import { createFullDisk } from './tickets/full-disk.ts'
import { createTicketMethods } from './tickets/ticket-methods.ts'

const UNLOCK_COMMANDS = ['signIn', 'completeSecondFactor', 'state'] as const
type UnlockCommand = (typeof UNLOCK_COMMANDS)[number]

export function createShieldGatewayHost(options: ShieldHostOptions) {
  assertOptions(options)
  const { dataDir, getOrigin, launcher, promptUnlock, clock = Date.now } = options
  const { makeStore = (file) => createDurableRowsStore({ file }) } = options
  const fullDisk = createFullDisk(clock)
  const storeOf = (name: string) => fullDisk.watch(makeStore(join(dataDir, `shield-${name}.json`)))

  /** Asked anew each time, since the owner may choose another server. */
  function cloudOffer(): CloudOffer {
    if (!options.cloud?.enabled) return 'off'
    return options.cloud.allowed() ? 'on' : 'elsewhere'
  }
  const isCloudOffered = () => cloudOffer() === 'on'
  const { driverFactory } = options.browser ?? {}
  const isBrowserOffered = () => driverFactory !== undefined && isCloudOffered()
  const ownerQueue = createOwnerQueue({ clock })
  function isCloudTicketLive(id: string): boolean {
    const ticket = runtimes.chosen()?.keys.cloudAdmission?.get(id)
    return Boolean(ticket && !ticket.revoked && ticket.expiresAt > clock())
  }

  const settings = createShieldSettings({ store: storeOf('settings'), clock, isCloudTicketLive })
  const access = createAccessSwitch({ clock, setPaused: (isPaused) => runtimes.setPaused(isPaused) })
  const policies = createFlowPolicies({ settings, unlocked: () => owner.unlocked() })
  const { connectApp, writeConfig, addProviders } = createAppConfigs({ launcher, publish: policies.publish })
  const installId = createInstallId(storeOf('cloud-install'))
  /** Stays for as long as the app runs, whatever becomes of the vault: connected apps go on calling it. */
  const listener = createGatewayListener()
  let core: VaultCore | undefined
  const runtimes = createVaultRuntimes({
    getOrigin,
    async build(origin) {
      // All that a vault needs is loaded with it, and not with the app. In one go, it would hold up the window.
      core ??= await options.loadCore()
      await giveWay()
      const { buildRuntime } = await import('./runtimes/build-runtime.ts')
      const hostParts = {
        core,
        listener,
        storeOf,
        flowPolicy: policies.inForce,
        writeConfig,
        isCloudOffered,
        installId,
      }
      const browser = driverFactory && { driverFactory, owner: ownerQueue }
      const runtime = await buildRuntime(origin, { ...options, ...hostParts, browser })
      runtime.keys.setPaused(access.off !== null)
      return runtime
    },
    onClose(origin) {
      policies.forget()
      // After a full disk, another vault of the same server follows. Access that is off stays off there.
      if (origin !== getOrigin()) access.forget()
    },
  })
  const owner = createVaultOwner({
    runtimes,
    getOrigin,
    promptUnlock,
    async onUnlock(owner) {
      await policies.load(owner)
      // Nobody waits for the relay.
      resumeCloudTickets(owner).catch(() => {})
    },
  })
  const parts: ShieldParts = {
    settings,
    launcher,
    clock,
    cloudOffer,
    installId,
    bootTime: clock(),
    runtime: runtimes.chosen,
    unlockedOwner: owner.unlocked,
    lastOwner: owner.lastOwner,
    requireUnlocked: owner.requireUnlocked,
    inTurn: createTurns(),
    connectApp,
    addProviders,
    publishFlowPolicy: policies.publish,
  }
  let noted: Promise<void> = Promise.resolve()

  /** Locks before it returns. The promise is for the note of when the apps' access has ended. */
  function lock(): Promise<void> {
    const ownerId = owner.unlocked()?.ownerId
    // No agent goes on by what is answered later.
    ownerQueue.cancelAll()
    owner.lock()
    policies.forget()
    if (ownerId) noted = noteEnd(ownerId, clock())
    return noted
  }

  async function noteEnd(ownerId: string, now: number) {
    const ended = settings.changeOwner(ownerId, ({ tickets }) => {
      // Agents elsewhere go on after the next unlock.
      for (const ticket of tickets.filter(isOfApp)) if (ticket.revokedAt === null) ticket.endedAt ??= now
    })
    // Without the note, the access counts as ended since the next start.
    await ended.catch(() => {})
  }

  const methods = {
    ...createAccessMethods({ runtimes, owner, access, settings, isCloudOffered, isBrowserOffered }),
    ...createTicketMethods(parts, fullDisk.explain),
    ...createKeyChoice(parts),
    ...createFlowPolicyMethods(parts, policies),
    ...createCloudTicketMethods(parts),
    ...createBrowserMethods({ ...parts, isBrowserOffered, ownerQueue }),
    unlock: owner.unlock,
    async answer(..._request: unknown[]): Promise<never> {
      refuse('There is nothing waiting for an answer.')
    },
  } satisfies ShieldGatewayMethods & ShieldBrowserMethods

  return Object.freeze({
    contract: Object.freeze({ contract: 1 as const, ...tellingSentences(methods) }),
    async dispatchUnlock(event: Sender, command: string, input: unknown) {
      const runtime = runtimes.chosen()
      if (!runtime || !UNLOCK_COMMANDS.includes(command as UnlockCommand)) throw new Error('Refused.')
      const answer = runtime.commands.dispatch(event, command as UnlockCommand, input)
      // The window reads nothing but the status, which `state` doesn't have.
      return answer as Promise<{ status: string }>
    },
    lock,
    async endCloud(reason: CloudEndReason): Promise<boolean> {
      if (reason === 'sign_out' || reason === 'account_switch') owner.forget()
      const tickets = runtimes.cloud()
      if (!tickets) return false
      tickets.end(reason)
      return true
    },
    async close() {
      access.forget()
      await Promise.all([lock(), runtimes.close()])
      await listener.stop()
    },
    state: () => ({ unlocked: owner.unlocked() !== null, running: runtimes.chosen() !== null }),
  }) satisfies ShieldHost
}

/** Goes on with what the last lock has paused. Before that, it deletes at the relay what a crash has left there. */
async function resumeCloudTickets({ runtime, isCurrent }: UnlockedOwner) {
  await runtime.cloud?.reclaim()
  if (isCurrent()) await runtime.cloud?.resume()
}

/** Otherwise a missing one would show only when the owner needs it. */
function assertOptions({ dataDir, launcher, ...options }: ShieldHostOptions) {
  if (typeof dataDir !== 'string' || !isAbsolute(dataDir)) throw new TypeError('Absolute data directory required')
  for (const name of ['getOrigin', 'loadCore', 'promptUnlock', 'isUnlockSender'] as const) {
    if (typeof options[name] !== 'function') throw new TypeError(`${name} required`)
  }
  const isLauncher = typeof launcher?.write === 'function' && typeof launcher.detect === 'function' && launcher.paths
  if (!isLauncher) throw new TypeError('config launcher required')
}
