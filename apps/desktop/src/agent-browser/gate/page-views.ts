/** What the agent gets of a page. */
import { isAboutAccountSecurity } from '../classifier/account-security.ts'
import type { PageSnapshot } from '../page/page-answers.ts'
import { redactAnswer } from '../redaction/digest-redactor.ts'
import { siteOf } from '../rules/allowed-sites.ts'
import type { BrowserSession } from '../sessions/browser-session.ts'
import { readFromPage } from './ask-page.ts'
import { BrowserRefusal } from './browser-refusal.ts'
import { record } from './record-decision.ts'

/** The page is Tavra's or the owner's at the moment. The agent reads again once another one has come. */
export interface SigningInView {
  ok: true
  phase: 'signing_in'
  url: string
  title: ''
}
export type OpenView = SigningInView | { ok: true; url: string; title: string }
export type ReadView =
  | (SigningInView & { text: '' })
  | ({ ok: true } & Pick<PageSnapshot, 'url' | 'title' | 'text' | 'elements' | 'truncated'>)

export async function viewOpened(session: BrowserSession, document: string): Promise<OpenView> {
  const { url, title, signingIn } = await snapshot(session, document)
  // Only reading hands out element ids.
  session.agentsDocument = null
  return signingIn ? { ok: true, phase: 'signing_in', url, title: '' } : { ok: true, url, title }
}

export async function viewWhole(session: BrowserSession, document: string): Promise<ReadView> {
  const { url, title, text, elements, truncated, signingIn } = await snapshot(session, document)
  return signingIn
    ? { ok: true, phase: 'signing_in', url, title: '', text: '' }
    : { ok: true, url, title, text, elements, truncated }
}

/** Recovery codes and the like are never for the agent, however it has come there. */
async function assertNotAboutSecurity(session: BrowserSession, document: string) {
  const page = await readFromPage(session, 'snapshotInternal', [], document)
  // A text can also stand in a field.
  const text = [page.text, ...page.elements.map(({ value = '' }) => value)].join('\n')
  if (!isAboutAccountSecurity({ ...page, text })) return
  record(session, 'account_security', 'blocked')
  throw new BrowserRefusal('ACTION_DENIED', { class: 'account_security' })
}

/** Only of the document that was judged, and without the owner's password. */
async function snapshot(session: BrowserSession, document: string): Promise<PageSnapshot> {
  const { redactor } = session
  const { whole, ...page } = await readFromPage(session, 'snapshot', [redactor.longest], document)
  if (!page.signingIn) await assertNotAboutSecurity(session, document)
  session.agentsDocument = document
  if (!page.signingIn) session.readSites.add(siteOf(page.url))
  return redactAnswer<PageSnapshot>(redactor, page, whole)
}
