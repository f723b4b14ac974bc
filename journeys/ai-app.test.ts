/*
 * Takes one saved login through consent, an access request, a grant, an approval and the filling
 * in of a website, with the owner acting through the API client instead of the vault's pages.
 * `consent` answers the app's question while it connects, and the request that follows serves all
 * later uses. After one use that succeeds, two approved uses must not reach the site: one on an
 * unencrypted page, one whose grant is stopped at the last moment. At the end, the texts that the
 * app received and the vault wrote are searched for the login's secrets.
 */
import type { UseCredentialResult } from '@orvane-tavra/tavra-mcp/tools'
import { expect, it, vi } from 'vitest'
import { aGrant } from '../apps/server/src/agents/test/records.ts'
import { fillWaitingLogins } from './support/a-companion.ts'
import { aVaultAndBrowser } from './support/a-vault-and-browser.ts'
import { connectAiApp, FOR_AI_APPS } from './support/an-ai-app.ts'
import { anOwner, openSite, SECRETS, SITE } from './support/an-owner.ts'
import type { RunningVault } from './support/running-vault.ts'

const PURPOSE = 'Read the invoices'
const journey = aVaultAndBrowser(FOR_AI_APPS)

/** Answers an AI app's question as the web vault's page does. */
async function consent(
  { origin }: RunningVault,
  { api }: Awaited<ReturnType<typeof anOwner>>,
  address: URL,
): Promise<URL> {
  // By default `fetch` would follow the redirect. The question is in the query of the `location`
  // header, so the redirect itself is needed.
  const sent = await fetch(address.href.replace(address.origin, origin), { redirect: 'manual' })
  const asked = Object.fromEntries(new URL(sent.headers.get('location')!).searchParams)
  const { client_id = '', redirect_uri = '' } = asked
  const info = await fetch(`${origin}/oauth/consent-info?${new URLSearchParams({ client_id, redirect_uri })}`)
  const { suggestedAgentId: agent_id } = (await info.json()) as { suggestedAgentId: string }
  // The parameters go back as they came. The agent's id and the decision stand after them, and so
  // win over any parameters of the same name.
  const body = JSON.stringify({ ...asked, agent_id, decision: 'approve' })
  const { redirectTo } = await api.request<{ redirectTo: string }>('/oauth/authorize', { method: 'POST', body })
  return new URL(redirectTo)
}

it('lets an AI app sign in to a website with a saved login that it never sees', async () => {
  const { browser, vault } = journey
  const owner = await anOwner(vault)
  const app = await connectAiApp(vault, (address) => consent(vault, owner, address))
  // A DPoP token is bound to a key that the app holds, unlike a bearer token, which works for
  // whoever has it.
  expect(app.tokenType).toBe('DPoP')

  const wanted = { site: SITE, purpose: PURPOSE, operation: 'use' }
  const { requestId } = await app.call<{ requestId: string }>('tavra_request_access', wanted)
  const [request] = await owner.api.listAgentAccessRequests()
  expect(request).toMatchObject({ id: requestId, site: SITE, purpose: PURPOSE })
  const target = { type: 'item', id: owner.loginId } as const
  // The grant covers this one login, and names the agent that the server wrote into the request.
  const grant = aGrant({ ownerUserId: owner.accountId, agentId: request!.agentId, target, purpose: PURPOSE })
  await owner.api.approveAgentAccessRequest(requestId, grant)
  const answered = await app.call('tavra_access_request_status', { requestId })
  expect(answered).toEqual({ status: 'approved', grantId: grant.id })

  const use = (args: Record<string, string>) => app.call<UseCredentialResult>('tavra_use_credential', args)
  const begun = await use({ requestId })
  if (begun.status !== 'awaiting_approval') throw new Error('the app used the login without approval')
  const { operationHandle, approval } = begun
  await owner.api.decideAgentApproval(approval.id, 'approve')
  // The approval alone doesn't finish the use. The app still hears `awaiting_approval` until the
  // owner's browser has filled in the login.
  expect(await use({ operationHandle })).toMatchObject({ status: 'awaiting_approval' })

  const page = await browser.newDevice()
  const signIns = await openSite(page)
  await fillWaitingLogins(owner.api, owner.session, page)
  await page.getByText('Welcome back').waitFor()
  const { username, password } = SECRETS
  // Comparing the whole list shows two things: the site received both fields as they were saved,
  // and it received them once.
  expect(signIns).toEqual([String(new URLSearchParams({ username, password }))])

  const used = await use({ operationHandle })
  expect(used).toMatchObject({ status: 'succeeded', receipt: { grantId: grant.id, plaintextDisclosed: false } })
  const receipts = await owner.api.listAgentReceipts()
  expect(receipts).toMatchObject([{ grantId: grant.id, status: 'succeeded', purpose: PURPOSE }])
  const { executionReceipts } = await app.call<{ executionReceipts: object[] }>('tavra_recent_activity')
  expect(executionReceipts).toMatchObject([{ id: receipts[0]!.id }])

  /** Begins another use, which the owner approves. It then waits for their browser. */
  async function useAgain() {
    // The same request serves again, but the use is a new one with its own approval and handle.
    const again = await use({ requestId })
    if (again.status !== 'awaiting_approval') throw new Error('the app used the login without approval')
    await owner.api.decideAgentApproval(again.approval.id, 'approve')
    await use({ operationHandle: again.operationHandle })
  }

  // The same host without encryption: anybody on the way could have sent this page.
  await useAgain()
  // Only the scheme differs, so a check of the host alone would let this page through. The list is
  // a new one, for what this page sends.
  const unencrypted = await openSite(page, SITE.replace('https:', 'http:'))
  await fillWaitingLogins(owner.api, owner.session, page)
  expect(unencrypted).toEqual([])

  // The owner stops all agents just before their browser, which has fetched another use already, looks at the grant.
  await useAgain()
  await page.goto(`${SITE}/sign-in`)
  // Keeps the real method, bound to its client, before the spy takes its place. Calling
  // `owner.api.getAgentGrant` inside the replacement would go through the spy again.
  const readGrant = owner.api.getAgentGrant.bind(owner.api)
  vi.spyOn(owner.api, 'getAgentGrant').mockImplementationOnce(async (id) => {
    // The stop must be complete before the grant is read, so that the browser gets to see the
    // grant as it is afterwards.
    await owner.api.stopAllAgents()
    return readGrant(id)
  })
  await fillWaitingLogins(owner.api, owner.session, page)
  // The one sign-in is still that of the first use.
  expect(signIns).toHaveLength(1)
  // The stopped use is expected at the head of the list, ahead of the first use's receipt.
  const [stopped] = await owner.api.listAgentReceipts()
  expect(stopped).toMatchObject({ status: 'failed', error: 'target_unavailable', afterRevocation: true })
  await app.close()

  // The purpose must be there. Otherwise the checks below would look through the wrong texts.
  for (const texts of [app.answers.join('\n'), vault.written()]) {
    expect(texts).toContain(PURPOSE)
    for (const secret of Object.values(SECRETS)) expect(texts).not.toContain(secret)
  }
  expect(browser.complaints).toEqual([])
})
