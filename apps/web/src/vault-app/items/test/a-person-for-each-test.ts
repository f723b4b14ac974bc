import type { DecryptedItem } from '@orvane-tavra/web-core'
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest'
import { startTestServer, type TestServer } from '../../../../../server/test/test-server.ts'
import { editItem } from '../../open-vault/selection.ts'
import { refreshVault } from '../../sync/refresh-vault.ts'
import { anOpenVault } from '../../test/an-open-vault.ts'
import { saveVaultItem } from '../save-vault-item.ts'

/** Gives each test of a file somebody whose vault is open here, and who has another device too. */
export function aPersonForEachTest() {
  let server: TestServer
  const person = {} as Awaited<ReturnType<typeof anOpenVault>>

  beforeAll(async () => {
    server = await startTestServer()
  })
  afterAll(() => server.stop())
  beforeEach(async () => {
    Object.assign(person, await anOpenVault(server))
  })
  afterEach(() => {
    vi.restoreAllMocks()
  })

  const openVault = () => person.app.state.get().open
  const itemCalled = (title: string) => openVault().items.find(({ payload }) => payload.title === title)!

  /** An item that this device has open in the editor while another device saves it. */
  async function anItemEditedTwice(): Promise<DecryptedItem> {
    const { app, vault, addElsewhere } = person
    const item = await addElsewhere('Bank')
    await refreshVault(app)
    editItem(app, itemCalled('Bank'))
    const edited = await vault.session.updateItem(item.record, { ...item.payload, username: 'phone' })
    await app.api.putItem(edited, 1)
    return openVault().editing!.item
  }

  async function aConflictPair() {
    const item = await anItemEditedTwice()
    await saveVaultItem(person.app, { ...item.payload, username: 'laptop' }, item)
    const copy = openVault().items.find(({ payload }) => payload.conflictOf)!
    return { current: itemCalled('Bank'), copy }
  }

  return { person, openVault, itemCalled, anItemEditedTwice, aConflictPair }
}

/** Cuts off the requests whose method and path contain `words`, after the first `after` of them. */
export function loseConnection(words: string, { after = 0 } = {}) {
  const { fetch } = globalThis
  let count = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    const isMeant = `${init?.method} ${url}`.includes(words) && ++count > after
    return isMeant ? Promise.reject(new TypeError('Failed to fetch')) : fetch(url, init)
  })
}
