/** The way from the pages about Shield to the desktop app. */
import {
  SHIELD_BROWSER_METHODS,
  SHIELD_PAGE_METHODS,
  type ShieldBrowserMethod,
  type ShieldPageMethod,
} from '@orvane-tavra/desktop-bridge'
import type { OptionalMethod, ShieldGateway } from '../../screens/shield/model/shield-gateway.ts'
import type { App } from '../app.ts'
import { explainFailure, stepsOf } from '../steps.ts'

type Method = (...args: unknown[]) => Promise<unknown>
type MethodName = ShieldPageMethod | ShieldBrowserMethod

const OPTIONAL: readonly ShieldPageMethod[] = ['unlock', 'createCloudTicket'] satisfies OptionalMethod[]

/** For the vault as it is open now. In a browser, and in a desktop app that speaks otherwise, every call is refused. */
export function openShieldGateway(app: App): ShieldGateway {
  const step = stepsOf(app)
  const bridge: { [Member in MethodName | 'contract']?: unknown } = app.desktop?.shieldGateway ?? {}
  const isOffered = (name: MethodName) => typeof bridge[name] === 'function'
  const required = SHIELD_PAGE_METHODS.filter((name) => !OPTIONAL.includes(name))
  const available = bridge.contract === 1 && required.every(isOffered)

  async function call(name: MethodName, args: unknown[]) {
    if (!available) throw new Error('Shield works in the desktop app.')
    // What a lock has overtaken must begin nothing more: even an undo would ask the owner to unlock.
    await step(Promise.resolve())
    return (bridge[name] as Method)(...args)
  }
  const method = (name: MethodName) => {
    const sentence = (error: unknown) => cleanShieldError(Object(error).message)
    return [name, (...args: unknown[]) => explainFailure(step(call(name, args)), sentence)]
  }
  const ofBrowser = SHIELD_BROWSER_METHODS.every(isOffered) ? SHIELD_BROWSER_METHODS : []
  const offered = available ? [...SHIELD_PAGE_METHODS.filter(isOffered), ...ofBrowser] : required
  return Object.freeze({ ...Object.fromEntries(offered.map(method)), available })
}

const LEAD_IN = /^(?:Error invoking remote method '[^']*':\s*|(?:[A-Z][A-Za-z]*)?Error:\s+)/

/** Returns the sentence for the owner, without what the way from the main process has put before it. */
export function cleanShieldError(message: unknown): string {
  let sentence = String(message ?? '')
  while (LEAD_IN.test(sentence)) sentence = sentence.replace(LEAD_IN, '')
  return sentence.trim() || "That didn't work."
}
