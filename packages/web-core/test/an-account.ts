import { proofOf, type TestServer } from '../../../apps/server/test/test-server.ts'
import { OrvaneTavraApi } from '../src/api/index.ts'
import { aVault } from './a-vault.ts'

export type TestAccount = Awaited<ReturnType<typeof anAccount>>

let people = 0

/** Somebody whose vault lies on the test server, unlocked on the device that made it. */
export async function anAccount({ url }: Pick<TestServer, 'url'>, userId = `person-${++people}`) {
  const home = await aVault({ userId })
  const token = proofOf(userId).authorization.replace('Bearer ', '')
  const api = new OrvaneTavraApi({ baseUrl: url, userId, token })
  await api.putVault(home.vault)
  return { ...home, api }
}
