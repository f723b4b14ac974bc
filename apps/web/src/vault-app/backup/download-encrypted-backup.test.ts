/*
 * Opens a vault against a real test server, adds an item of another owner to what the app holds
 * from the server, and checks how many items the backup takes.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { aVault } from '../../../../../packages/web-core/test/a-vault.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { update } from '../app.ts'
import { refreshVault } from '../sync/refresh-vault.ts'
import { anOpenVault } from '../test/an-open-vault.ts'
import { downloadEncryptedBackup } from './download-encrypted-backup.ts'

// Keeps the browser's download out of the test, which needs only the returned count.
vi.mock('../../lib/download-file.ts', () => ({ downloadFile: vi.fn() }))

let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

it('holds the owner’s own items, also when the server mixes in what others share', async () => {
  const { app, vault, addElsewhere } = await anOpenVault(server)
  await addElsewhere('Bank')
  await refreshVault(app)

  const other = await aVault()
  const theirs = await other.session.createItem(other.vault.id, 'theirs', { type: 'login', title: 'Lure' })
  // With this key the session can decrypt the other item as well, so it can't drop out merely for
  // being unreadable.
  await other.session.withVaultKey(other.vault.id, (key) =>
    vault.session.addVaultKey(other.vault.id, key, { shared: true }),
  )
  const { remote } = app.state.get()
  update(app, { remote: { ...remote, items: new Map(remote.items).set(theirs.id, theirs) } })

  // Two items are there, Bank and Lure, and only Bank counts.
  expect(await downloadEncryptedBackup(app, 'a long enough password')).toBe(1)
})
