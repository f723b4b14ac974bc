import type { OrvaneTavraApi, VaultSession } from '@orvane-tavra/web-core'
import type { Page } from 'playwright'

interface WaitingFill {
  handle: string
  grantId: string
  targetId: string
  authorisedHost: string | null
}

/**
 * Does once what the program in the owner's browser does again and again: it fetches the logins that agents wait for, and
 * fills them in on the open page. The rules are those of docs/filling-logins.md.
 */
export async function fillWaitingLogins(api: OrvaneTavraApi, session: VaultSession, page: Page) {
  const { records } = await api.request<{ records: WaitingFill[] }>('/api/agent/v1/pending')
  for (const { handle, grantId, targetId, authorisedHost } of records) {
    const { changes } = await api.sync()
    // Another device may have given a vault a new key since this one was unlocked.
    await session.takeVaultRecords(changes.flatMap((change) => (change.entityType === 'vault' ? change.record : [])))
    const saved = changes.findLast(({ entityId }) => entityId === targetId)
    const login = saved?.entityType === 'item' ? await session.decryptItem(saved.record) : null
    const { hostname, origin } = new URL(page.url())
    if (!login || !authorisedHost || hostname !== authorisedHost || URL.parse(String(login.url))?.origin !== origin) {
      await api.reportAgentUseResult(handle, { version: 1, status: 'failed', errorCode: 'host_not_allowed' })
      continue
    }
    const grant = await api.getAgentGrant(grantId)
    if (grant?.status !== 'active') {
      await api.reportAgentUseResult(handle, { version: 1, status: 'failed', errorCode: 'target_unavailable' })
      continue
    }
    await page.getByLabel('Username').fill(String(login.username))
    await page.getByLabel('Password').fill(String(login.password))
    await page.getByRole('button', { name: 'Sign in' }).click()
    await api.reportAgentUseResult(handle, { version: 1, status: 'succeeded' })
  }
}
