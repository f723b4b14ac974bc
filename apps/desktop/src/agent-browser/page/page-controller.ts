/** The way to the controller, which reads and works a page from within. */
import type { PageAnswer, PageMethod, PageMethods } from './page-answers.ts'

export type * from './page-answers.ts'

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
  // Only with the first call, since the script may have to be bundled.
  const { pageCall, withController } = await import('./page-call.ts')
  const call = pageCall(method, args, document)
  // The controller is long, so it is sent only where the document has none.
  return JSON.parse((await driver.call(call)) || (await driver.call(withController(call))))
}
