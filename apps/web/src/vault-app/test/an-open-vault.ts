import { anItem, aVault } from '../../../../../packages/web-core/test/a-vault.ts'
import { proofOf, type TestServer } from '../../../../server/test/server.ts'
import { createApp } from '../app.ts'
import { refreshVault } from '../refresh/refresh-vault.ts'

let people = 0

/** Somebody whose vault lies on the server, and the web vault that has it open. */
export async function anOpenVault(server: TestServer) {
  const userId = `person-${++people}`
  const vault = await aVault({ userId })
  const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
  Object.assign(app.api, { userId, token: proofOf(userId).authorization.replace('Bearer ', '') })
  await app.api.putVault(vault.vault)
  app.unlocked = vault
  await refreshVault(app)

  /** What another device of the same person adds. */
  async function addElsewhere(title: string) {
    const item = await anItem(vault, { title })
    await app.api.putItem(item.record)
    return item
  }
  return { app, vault, addElsewhere, titles: () => app.state.get().open.items.map(({ payload }) => payload.title) }
}
