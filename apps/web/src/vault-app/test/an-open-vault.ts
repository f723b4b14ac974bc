import { anItem } from '../../../../../packages/web-core/test/a-vault.ts'
import { anAccount } from '../../../../../packages/web-core/test/an-account.ts'
import type { TestServer } from '../../../../server/test/test-server.ts'
import { createApp } from '../app.ts'
import { refreshVault } from '../sync/refresh-vault.ts'

/** Somebody whose vault lies on the server, and the web vault that has it open. */
export async function anOpenVault(server: TestServer) {
  const { api, ...vault } = await anAccount(server)
  const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
  Object.assign(app.api, { userId: api.userId, token: api.token })
  app.unlocked = vault
  await refreshVault(app)

  /** Adds an item on another device of the same person. */
  async function addElsewhere(title: string) {
    const item = await anItem(vault, { title })
    await app.api.putItem(item.record)
    return item
  }
  return { app, vault, addElsewhere, titles: () => app.state.get().open.items.map(({ payload }) => payload.title) }
}
