/*
 * Puts a device's token and session into a newly created app, so that tests start unlocked without
 * signing in.
 */
import type { Device } from '../../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { createApp, update, updateOpen } from '../../app.ts'
import { refreshVault } from '../../sync/refresh-vault.ts'

/** The web vault on somebody's device, open and ready to share. */
export async function anAppThatShares({ api, session, ownerPrivateIdentity }: Device) {
  const app = createApp({ baseUrl: api.baseUrl, desktop: null, reload: () => {} })
  Object.assign(app.api, { userId: api.userId, token: api.token })
  app.unlocked = { session, keyBundle: undefined! }
  update(app, { place: { view: 'unlocked' } })
  // Without an identity in the open vault, `ownSharingIdentity` throws `LockedMeanwhile`.
  updateOpen(app, { sharingIdentity: ownerPrivateIdentity })
  await refreshVault(app)
  return app
}
