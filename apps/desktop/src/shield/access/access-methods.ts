/*
 * Answers how access to the vault's keys stands, and turns that access on or off. A status first
 * makes sure that the runtimes have started, then puts together whether the settings can be read,
 * whether an owner is unlocked and what the switch says. Both methods look at the same switch, so
 * a status asked for after a change shows it.
 */
import type { ShieldStatus } from '@orvane-tavra/desktop-bridge'
import type { VaultOwner } from '../owner/vault-owner.ts'
import type { VaultRuntimes } from '../runtimes/vault-runtimes.ts'
import { refuse, sentenceIn } from '../sentences/shield-error.ts'
import type { ShieldSettings } from '../settings/shield-settings.ts'
import type { AccessSwitch } from './access-switch.ts'

interface AccessMethodsOptions {
  runtimes: VaultRuntimes
  owner: VaultOwner
  access: AccessSwitch
  settings: ShieldSettings
  isCloudOffered(): boolean
  isBrowserOffered(): boolean
}

/** How the gateway answers while access is off. */
const REFUSED_WHILE_OFF = 423

const NOT_STARTED = "Shield couldn't start. Restart Tavra."

export function createAccessMethods({ runtimes, owner, access, settings, ...offers }: AccessMethodsOptions) {
  async function status(): Promise<ShieldStatus> {
    try {
      await runtimes.ensure()
    } catch (error) {
      return { on: false, problem: sentenceIn(error) ?? NOT_STARTED }
    }
    // Settings that can't be read don't fail the status: the error becomes a sentence that goes
    // along with the rest.
    const problem = await settings.assertReadable().catch(sentenceIn)
    const keys = owner.unlocked()?.runtime.keys
    const { off } = access
    const refusedSinceOff = keys && off ? countRefused(keys.activity(), off.since) : 0
    return {
      on: true,
      locked: !keys,
      accessOn: keys !== undefined && !off,
      ...(offers.isCloudOffered() && { cloudTickets: true }),
      ...(offers.isBrowserOffered() && { agentBrowser: true }),
      ...(off && { accessKeepOff: off.keepOff }),
      refusedSinceOff,
      ...(problem && { problem }),
    }
  }

  async function setAccess(isOn: unknown, choice?: unknown): Promise<true> {
    if (typeof isOn !== 'boolean') refuse("That isn't a valid request.")
    if (isOn) {
      // This comes first, so a failed unlock leaves the switch as it was.
      await owner.requireUnlocked()
      access.turnOn()
      return true
    }
    // While the vault is locked, no app gets in anyway.
    if (owner.unlocked()) access.turnOff(Object(choice).keepOff)
    return true
  }

  return { status, setAccess }
}

/**
 * Counts from the very millisecond of since. A time that can't be parsed gives NaN, which no
 * comparison accepts, so that call is left out.
 */
function countRefused(calls: { status: number; time: string }[], since: number): number {
  return calls.filter(({ status, time }) => status === REFUSED_WHILE_OFF && Date.parse(time) >= since).length
}
