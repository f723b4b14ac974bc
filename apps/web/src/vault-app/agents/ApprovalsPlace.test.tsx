/*
 * These tests check what leaving the approvals page does, and that a lock clears the request
 * drafts. The app is put together by hand with a minimal session and a faked `fetch`, so no server
 * is needed.
 */
import type { VaultSession } from '@orvane-tavra/web-core'
import { afterEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { GrantDraft } from '../../screens/agents/questions/access-request.ts'
import { createApp, update } from '../app.ts'
import { lockVault } from '../lock-vault.ts'
import { ApprovalsPlace } from './ApprovalsPlace.tsx'

afterEach(() => vi.restoreAllMocks())

it.each([
  ['counts what waits for a person who goes on to their vault', () => {}, 1],
  ['asks for nothing more when the vault was locked', lockVault, 0],
])('%s', async (_what, leave, times) => {
  // Each call gets a new `Response`, because a body can be read only once.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ records: [] }))
  const app = createApp({ desktop: null })
  app.unlocked = { session: { lock() {} } as unknown as VaultSession, keyBundle: undefined! }
  update(app, { place: { view: 'unlocked' } })
  const listShares = vi.spyOn(app.api, 'listIncomingVaultShares')
  const place = await render(<ApprovalsPlace app={app} requestId={null} />)
  // The lock has to come before the unmount: the page's cleanup looks at `app.unlocked` at that
  // moment, and counts once if it is set and not at all if it is null.
  leave(app)
  await place.unmount()
  expect(listShares).toHaveBeenCalledTimes(times)
})

it('forgets with a lock what the owner has changed in a request', () => {
  const app = createApp({ desktop: null })
  update(app, { place: { view: 'unlocked' } })
  app.requestDrafts.set('request-1', {} as GrantDraft)
  lockVault(app)
  expect(app.requestDrafts.size).toBe(0)
})
