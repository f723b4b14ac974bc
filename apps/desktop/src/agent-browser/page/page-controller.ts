/** The way to the controller, which reads and works a page from within. */
import type { BrowserDriver } from '../driver/browser-driver.ts'
import type { PageAnswer, PageMethod, PageMethods } from './page-answers.ts'

export type * from './page-answers.ts'

/**
 * Calls a method of the controller in the page. Where `document` is given, it does nothing in any other. Fails when there
 * is no page that answers.
 */
export type CallPage = <Method extends PageMethod>(
  driver: Pick<BrowserDriver, 'call'>,
  method: Method,
  args: Parameters<PageMethods[Method]>,
  document?: string,
) => Promise<PageAnswer<Method>>
