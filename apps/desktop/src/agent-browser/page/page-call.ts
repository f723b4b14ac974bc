/** The scripts that are sent to a page. */
import { readFile } from 'node:fs/promises'
import { bridgeScriptPath } from '../../bridge-scripts/bridge-script-path.ts'
import type { PageMethod } from './page-answers.ts'

/** An expression that yields the controller's routine. Each call of that builds a controller of its own. */
const PAGE_CONTROLLER_SOURCE = `(function tavraPageController(window, document) {
const exports = {}
${await readController()}
return exports.controller
})`

/** Electron runs what was built with the app. Without it the script is bundled anew, so that no stale build is used. */
async function readController(): Promise<string> {
  if (process.versions.electron) return readFile(bridgeScriptPath('in-page-controller'), 'utf8')
  const { bundleBridgeScript } = await import('../../bridge-scripts/bundle-bridge-script.ts')
  return bundleBridgeScript('in-page-controller')
}

const METHODS: Record<PageMethod, true> = {
  snapshot: true,
  snapshotInternal: true,
  describe: true,
  links: true,
  click: true,
  type: true,
  barrier: true,
  tavraClick: true,
  submitInfo: true,
  fill: true,
  probe: true,
}

/** An element of the page can pose as a global that isn't there yet. */
const HAS_CONTROLLER = `Object.hasOwn(globalThis, '__tavraController')`

/** Longer than any answer of an honest page. Reading much more would hold up the whole app. */
const MAX_ANSWER = 2 ** 22

/**
 * Returns the script that calls a method of the controller, and evaluates to its answer as JSON, or to "" where the document
 * has no controller yet. Where `document` is given, the method isn't called in any other.
 */
export function pageCall(method: PageMethod, args: readonly unknown[] = [], document?: string): string {
  if (!Object.hasOwn(METHODS, method)) throw new TypeError('unknown page method')
  const meant = JSON.stringify(document ?? null)
  return `(() => {
    if (!${HAS_CONTROLLER}) return ''
    const controller = globalThis.__tavraController
    const isMeant = ${meant} === null || ${meant} === controller.document
    const answer = isMeant ? controller.${method}(...${JSON.stringify(args)}) : { error: 'other_document' }
    const text = JSON.stringify({ ...answer, document: controller.document })
    if (text.length > ${MAX_ANSWER}) throw new RangeError('the page has too much to say')
    return text
  })()`
}

/** Returns the same script, which first gives the document its controller. */
export function withController(call: string): string {
  return `if (!${HAS_CONTROLLER}) {
    Object.defineProperty(globalThis, '__tavraController', { value: ${PAGE_CONTROLLER_SOURCE}(window, document) })
  }
  ${call}`
}
