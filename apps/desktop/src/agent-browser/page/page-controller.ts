/** The way to the controller, which reads and works a page from within. */
import { tavraPageController } from './in-page.ts'
import type { PageAnswer, PageMethod, PageMethods } from './page-answers.ts'

export type * from './page-answers.ts'
export { tavraPageController }

/** An expression that yields the controller's routine. */
export const PAGE_CONTROLLER_SOURCE = `(${tavraPageController})`

const METHODS: Record<PageMethod, true> = {
  snapshot: true,
  snapshotInternal: true,
  describe: true,
  click: true,
  type: true,
  barrier: true,
  tavraClick: true,
  submitInfo: true,
  fill: true,
  probe: true,
}

/** Longer than any answer of an honest page. Reading much more would hold up the whole app. */
const MAX_ANSWER = 2 ** 22

/**
 * Returns the script that calls a method of the controller, and evaluates to its answer as JSON. Where `document` is given,
 * the method isn't called in any other.
 */
export function pageCall(method: PageMethod, args: readonly unknown[] = [], document?: string): string {
  if (!Object.hasOwn(METHODS, method)) throw new TypeError('unknown page method')
  const meant = JSON.stringify(document ?? null)
  // An element of the page can pose as a global that isn't there yet.
  return `(() => {
    if (!Object.hasOwn(globalThis, '__tavraController')) {
      Object.defineProperty(globalThis, '__tavraController', { value: ${PAGE_CONTROLLER_SOURCE}(window, document) })
    }
    const controller = globalThis.__tavraController
    const isMeant = ${meant} === null || ${meant} === controller.document
    const answer = isMeant ? controller.${method}(...${JSON.stringify(args)}) : { error: 'other_document' }
    const text = JSON.stringify({ ...answer, document: controller.document })
    if (text.length > ${MAX_ANSWER}) throw new RangeError('the page has too much to say')
    return text
  })()`
}

/**
 * Calls a method of the controller in the page. Where `document` is given, it does nothing in any other. Fails when there
 * is no page that answers.
 */
export async function callPage<Method extends PageMethod>(
  driver: { call(script: string): Promise<string> },
  method: Method,
  args: Parameters<PageMethods[Method]>,
  document?: string,
): Promise<PageAnswer<Method>> {
  return JSON.parse(await driver.call(pageCall(method, args, document)))
}
