/** A server shows older data than Ana's device has seen, whether by mistake or to deceive her. */
import { decryptSharedItem, newVaultId, OrvaneTavraApi, VaultKind, withRecipientPin } from '@orvane-tavra/web-core'
import type { Envelope, ItemRecord, SyncAnswer, SyncChange, VaultRecord } from '@orvane-tavra/web-core/records'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { aCircle, type Person } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { anItem } from '../../../../../packages/web-core/test/a-vault.ts'
import { anAccount, type TestAccount } from '../../../../../packages/web-core/test/an-account.ts'
import { startTestServer, type TestServer } from '../../../../server/test/test-server.ts'
import { type App, createApp, updateOpen } from '../app.ts'
import { unlockWithPassword } from '../entry/unlock-vault.ts'
import { saveVaultItem } from '../items/save-vault-item.ts'
import { giveAccess, takeAccess } from '../sharing/change-access.ts'
import { recipientPinsIn } from '../sharing/find-recipient-pins.ts'
import { listAccess } from '../sharing/list-access.ts'
import { lookUpRecipient } from '../sharing/look-up-recipient.ts'
import { anAppThatShares } from '../sharing/test/an-app-that-shares.ts'
import { acceptServerData } from './accept-server-data.ts'
import { refreshVault } from './refresh-vault.ts'

/**
 * One server serves all tests here. They stay apart because each makes its own account or circle
 * of people, and what a device remembers is stored by user id.
 */
let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.stop())

/**
 * May change the answer in place and return it, as `withOldEnvelope` does, or return a copy, as
 * `without` does.
 */
type Tamper = (answer: SyncAnswer) => SyncAnswer

/** Falsifies the next answers one after another, and all later ones with the last of these functions. */
function tamper({ api }: App, ...changes: [Tamper, ...Tamper[]]) {
  // Bound before the spy takes its place. Otherwise the falsified call would call itself instead
  // of the server.
  const sync = api.sync.bind(api)
  let answers = 0
  return vi.spyOn(api, 'sync').mockImplementation(async () => {
    // Counting begins when `tamper` is called, so requests made before that don't matter. With two
    // functions, answer 0 gets the first, and answers 1, 2 and later ones get the second.
    const change = changes[Math.min(answers++, changes.length - 1)]!
    return change(await sync())
  })
}

/**
 * Filters only the feed. The rest of the answer stays as the server gave it, so the device can
 * learn of a gap only from what it remembers or from another answer.
 */
const without = (isHidden: (change: SyncChange) => boolean) => (answer: SyncAnswer) => {
  return { ...answer, changes: answer.changes.filter((change) => !isHidden(change)) }
}
const staleWarning = ({ state }: App) => state.get().open.staleWarning
/**
 * The `!` covers a title that isn't there: the result is then undefined, and the test fails where
 * it uses the item.
 */
const itemCalled = ({ state }: App, title: string) =>
  state.get().open.items.find(({ payload }) => payload.title === title)!
const titles = ({ state }: App) => state.get().open.items.map(({ payload }) => payload.title)

describe('after somebody was shut out', () => {
  let ana: TestAccount
  // The vault and its item are stored with revision 1, and the rotation stores both again with
  // revision 2. Hiding what is above 1 thus takes away the rotation and leaves what was there
  // before. The key bundle is exempt, since signing in needs it.
  const isOfRotation = ({ entityType, revision }: SyncChange) => entityType !== 'userKeyBundle' && revision > 1

  /** Ana's vault has an item and gets a new key. Somebody else has kept the old one. */
  beforeEach(async () => {
    ana = await anAccount(server)
    const { api, session, keyBundle, vault } = ana
    server.store.putKeyBundle(ana.userId, keyBundle, null)
    const { record } = await anItem(ana)
    await api.putItem(record)
    // The rotation returns the vault with its new key and the item sealed again under that key.
    // Both have to be stored, and the 1 in each call names the revision that they replace.
    // `ana.vault` still holds the old envelope, which a test below hands out again.
    const rotated = await session.rotateVaultKey(vault, [record])
    await api.putVault(rotated.vault, 1)
    await api.putItem(rotated.items[0]!, 1)
  })

  // Makes a new page that is signed in but still locked. What was seen lies in the browser's
  // storage and not in the app, so two of these in one test share one memory. That is how a case
  // below gets a device that has already seen the new key.
  function aDevice() {
    const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
    Object.assign(app.api, { userId: ana.userId, token: ana.api.token })
    return app
  }
  const save = (app: App, title: string) => saveVaultItem(app, { type: 'login', title }, null)

  it.each([
    ['a new device', async () => {}],
    ['a device that has seen the new key', () => unlockWithPassword(aDevice(), ana.password)],
  ])('%s saves nothing under the old key, which only the first answer to a sign-in brings', async (_device, before) => {
    await before()
    const app = aDevice()
    const withOldEnvelope: Tamper = (answer) => {
      for (const { record } of answer.changes) {
        if (record.kind === 'vault') record.wrappedVaultKey = ana.vault.wrappedVaultKey
      }
      return answer
    }
    // The first answer hides the rotation. Later ones show the vault with its newest revision but
    // put the old envelope into it, so a comparison of revisions alone would find nothing wrong
    // with the vault record.
    const deceived = tamper(app, without(isOfRotation), withOldEnvelope)
    await unlockWithPassword(app, ana.password)
    expect(staleWarning(app)).toContain('older data')

    // Sets up an editor with unsaved text, to check that a refused save neither closes it nor
    // marks the text as saved.
    updateOpen(app, { panel: '__new__', isUnsaved: true })
    expect(await save(app, 'Typed now')).toBeUndefined()
    expect(app.state.get()).toMatchObject({
      error: "The server withholds this vault's newest key, so nothing can be saved in it now.",
      open: { panel: '__new__', isUnsaved: true },
    })

    // From here the server's real answers get through. The newest key arrives and the revisions
    // reach the remembered ones, so the warning goes and the same text can be saved without
    // signing in again.
    deceived.mockRestore()
    await refreshVault(app)
    expect(staleWarning(app)).toBe('')
    expect(await save(app, 'Typed now')).toBeDefined()
  })

  it('a new device warns when the second answer to a sign-in lacks what the first had', async () => {
    const app = aDevice()
    // The first answer is passed on unchanged and shows revision 2 of the vault and of the item.
    // The later ones lack both. `compareWithSeen` collects stale records in a set by key, so a
    // vault that is both outdated and closed still counts once, and the entry for its key number
    // adds nothing.
    tamper(app, (answer) => answer, without(isOfRotation))
    await unlockWithPassword(app, ana.password)
    // The vault and its item.
    expect(staleWarning(app)).toContain('(2 records)')
  })
})

describe('a vault record whose key doesn’t open', () => {
  // Has the form of a real envelope, with a nonce of 12 bytes and a ciphertext of 48, but nobody
  // sealed these bytes. So it is opening the key that fails, not reading the record.
  const wrappedVaultKey: Envelope = {
    version: 1,
    algorithm: 1,
    nonce: btoa('n'.repeat(12)),
    ciphertext: btoa('c'.repeat(48)),
  }

  // The first case spoils the personal vault itself, with revision 2 following 1. The second adds
  // a vault with an id of its own, whose first eight characters after the first dash become zeros
  // so that it sorts to the front. A vault that can't be opened mustn't stop the ones after it.
  it.each([
    ['the newest of the personal vault', (vault: VaultRecord) => ({ ...vault, revision: 2, wrappedVaultKey })],
    [
      'that of another vault, which sorts before it',
      (vault: VaultRecord) => ({
        ...vault,
        id: newVaultId(VaultKind.personal).replace(/-.{8}/, '-00000000'),
        wrappedVaultKey,
      }),
    ],
  ])('closes nothing else, and gets a new key when the data is accepted: %s', async (_which, junkOf) => {
    const ana = await anAccount(server)
    server.store.putKeyBundle(ana.userId, ana.keyBundle, null)
    const { record } = await anItem(ana)
    await ana.api.putItem(record)
    const junk = junkOf(ana.vault)
    // The second argument is the revision to be replaced: 2 - 1 = 1 for the spoiled personal
    // vault, and 1 - 1 = 0 for the added one, which the server doesn't have yet.
    await ana.api.putVault(junk, junk.revision - 1)

    async function aDevice() {
      const app = createApp({ baseUrl: server.url, desktop: null, reload: () => {} })
      Object.assign(app.api, { userId: ana.userId, token: ana.api.token })
      expect(await unlockWithPassword(app, ana.password)).toBe(true)
      return app
    }
    const app = await aDevice()
    expect(titles(app)).toContain('Bank')
    expect(staleWarning(app)).toContain("newest key of a vault can't be opened")
    const save = (title: string) => saveVaultItem(app, { type: 'login', title }, null)
    // Saving must fail if the junk took the place of the personal vault, and must work if it is a
    // vault beside it. Only the vault with the unreadable key is closed.
    expect(Boolean(await save('Before'))).toBe(junk.id !== ana.vault.id)

    // There is an unreadable vault, so this call takes the branch that renews keys and returns
    // before `acceptOlderData`. The remembered revisions stay as they are.
    await acceptServerData(app, ana.password)
    expect(staleWarning(app)).toBe('')
    const saved = await save('After')
    // Ana's first session knows nothing of the renewal. That it can't open the record shows that
    // the save used a key which this session doesn't hold.
    await expect(ana.session.decryptItem(saved!.record)).rejects.toThrow()
    // Signs in from the server's data alone. It can show both items only if the renewed key and
    // everything sealed under it were really stored.
    const other = await aDevice()
    expect(titles(other)).toEqual(expect.arrayContaining(['Bank', 'After']))
    expect(staleWarning(other)).toBe('')

    // The device has forgotten nothing: a server can't spoil a key to make the person accept old data.
    tamper(
      app,
      without(({ entityId }) => entityId === record.id),
    )
    await refreshVault(app)
    expect(staleWarning(app)).toContain('(1 record)')
  })
})

describe('of a shared item or vault', () => {
  // `rememberSeen` skips a revision that isn't a safe integer, so Infinity never gets into the
  // memory. The records are marked as deleted and thus need no sealed content, which a server
  // couldn't make.
  const junk = (index: number) => {
    const record = {
      kind: 'item',
      id: `junk-${index}`,
      vaultId: 'x',
      userId: 'x',
      revision: Number.POSITIVE_INFINITY,
      deleted: true,
    }
    return { seq: 1, entityType: 'item', entityId: record.id, revision: Number.POSITIVE_INFINITY, record } as SyncChange
  }

  it('warns and keeps the text from somebody who had the old item, whatever else the server invents', async () => {
    const { ana, ben } = await aCircle(server)
    await ana.phone.shareItem('Bank', ben)
    const old = ana.phone.record('Bank')
    // What Ben may have kept: the item's key from the time when it was shared with him. If this
    // key opens a record that is saved later, Ben could still read it.
    const bensKey = await ana.phone.session.withItemKey(old, (key) => new Uint8Array(key))
    const app = await anAppThatShares(await ana.unlock())
    await ana.phone.revokeItem('Bank', ben)
    await refreshVault(app)
    expect(staleWarning(app)).toBe('')

    tamper(app, (answer) => {
      // Drops the versions of the item that came after the sharing ended, so the shared version is
      // the newest one left. The nine invented records must not add to the count, which stays at
      // one.
      const { changes } = without(({ entityId, revision }) => entityId === old.id && revision > old.revision)(answer)
      return { ...answer, changes: [...changes, ...Array.from({ length: 9 }, (_, index) => junk(index))] }
    })
    await refreshVault(app)
    expect(staleWarning(app)).toContain('(1 record)')

    // Answers in place of the server, so that the save succeeds and the record that was sent can
    // be read from the call.
    const put = vi.spyOn(app.api, 'putItem').mockImplementation(async (record) => ({ record, syncSeq: 1 }))
    const shown = app.state.get().open.items.find(({ record }) => record.id === old.id)!
    expect(shown.record.revision).toBe(old.revision)
    await saveVaultItem(app, { type: 'login', title: 'Typed now' }, shown)
    const [sent] = put.mock.lastCall!
    // The item was stale, so `compareWithSeen` had the session distrust its key, and the save
    // sealed the text under a new one. Ben's key therefore fails.
    await expect(decryptSharedItem(sent, bensKey)).rejects.toThrow('authentication failed')
  })

  /**
   * The server has a record that Ana's tablet had sealed before it knew that she has taken the item back from Ben: an edit that
   * it had refused, or what the tablet saves while it is shown an old state.
   */
  it.each<[string, (ana: Person, ben: Person, passOff: Tamper) => Promise<App>]>([
    [
      'a page that has seen the new key',
      async (ana, ben, passOff) => {
        // The three cases differ in how the page got to know the new key: by a refresh, by its
        // first sign-in, or by making the key itself. In the last one, the first answer after
        // `tamper` is still honest and the later ones are falsified.
        const app = await anAppThatShares(await ana.unlock())
        await ana.phone.revokeItem('Bank', ben)
        await refreshVault(app)
        tamper(app, passOff)
        return app
      },
    ],
    [
      'a device that was set up since',
      async (ana, ben, passOff) => {
        await ana.phone.revokeItem('Bank', ben)
        const app = await anAppThatShares(await ana.unlock())
        tamper(app, passOff)
        return app
      },
    ],
    [
      'the page that made the new key, and has seen nothing more of it',
      async (ana, ben, passOff) => {
        const app = await anAppThatShares(await ana.unlock())
        tamper(app, (answer) => answer, passOff)
        const target = { type: 'item', item: itemCalled(app, 'Bank') } as const
        await takeAccess(app, target, [ben.userId], await listAccess(app, target))
        return app
      },
    ],
  ])(
    'a record under the old key is noticed by %s, whatever its revision, and nothing is sealed under it',
    async (_page, open) => {
      // Each edit raises the revision but keeps the old key. If the record's revision isn't below
      // the remembered one, the comparison of revisions lets it pass, and only the state `older`
      // from `followItemKeys` makes it stale.
      for (const edits of [1, 5]) {
        const { ana, ben } = await aCircle(server)
        await ana.phone.shareItem('Bank', ben)
        let old = ana.phone.record('Bank')
        const bensKey = await ana.phone.session.withItemKey(old, (key) => new Uint8Array(key))
        // Must be unlocked before `open` runs, because the item is taken back in there. Its
        // session then still seals under the key that Ben has.
        const tablet = await ana.unlock()
        for (let edit = 0; edit < edits; edit++) {
          old = await tablet.session.updateItem(old, { type: 'login', title: 'Old' })
        }

        const app = await open(ana, ben, ({ changes, ...answer }) => {
          // Removes the item's versions from this revision on and puts the tablet's record last,
          // so that it is the one shown. Earlier versions stay in the feed.
          const earlier = changes.filter(({ entityId, revision }) => entityId !== old.id || revision < old.revision)
          const change = { seq: 1, entityType: 'item', entityId: old.id, revision: old.revision, record: old } as const
          return { ...answer, changes: [...earlier, change] }
        })
        await refreshVault(app)
        expect(staleWarning(app)).toContain('(1 record)')

        const put = vi.spyOn(app.api, 'putItem')
        put.mockImplementation(async (record) => ({ record, syncSeq: 1 }))
        await saveVaultItem(app, { type: 'login', title: 'Typed now' }, itemCalled(app, 'Old'))
        const [sent] = put.mock.lastCall!
        expect(await ana.phone.session.decryptItem(sent)).toMatchObject({ title: 'Typed now' })
        await expect(decryptSharedItem(sent, bensKey)).rejects.toThrow('authentication failed')
      }
    },
  )

  it.each([
    ['before', 'revoke hide'],
    ['while', 'hide revoke'],
  ])(
    'a record under the old key is noticed when the item was taken back %s the server hid a thousand',
    async (_when, steps) => {
      const { ana, ben } = await aCircle(server)
      const { session } = ana.phone
      await ana.phone.shareItem('Bank', ben)
      let old = ana.phone.record('Bank')
      const bensKey = await session.withItemKey(old, (key) => new Uint8Array(key))
      // These edits stay in the test and never reach the server. They run one after another, since
      // each builds on the record that the one before returned.
      for (let edit = 0; edit < 5; edit++) old = await session.updateItem(old, { type: 'login', title: 'Old' })

      const changeOf = (record: ItemRecord): SyncChange => {
        return { seq: 1, entityType: 'item', entityId: record.id, revision: record.revision, record }
      }
      const aLogin = (title: string) => session.createItem(ana.vaultId, crypto.randomUUID(), { type: 'login', title })
      const others = (await Promise.all(Array.from({ length: 1100 }, () => aLogin('Other')))).map(changeOf)
      // Keeps id and revision and drops the sealed content. The revision still equals the
      // remembered one, so no warning is due, and the device has to keep the item's key although
      // the item seems deleted. Items of other vaults, such as those for sharing, stay untouched.
      const asDeleted = (change: SyncChange): SyncChange => {
        if (change.entityType !== 'item' || change.record.vaultId !== ana.vaultId) return change
        const { kind, id, vaultId, userId, revision } = change.record
        return changeOf({ kind, id, vaultId, userId, revision, deleted: true })
      }
      /** Of each item only its newest version: the others would show that its key was replaced. */
      const newestOf = ({ changes, ...answer }: SyncAnswer) => {
        // A map keeps the last value set for a key, so of several versions the one latest in the
        // feed wins. `others` is read anew for each answer, so items added to it later are shown
        // too.
        const newest = new Map([...changes, ...others].map((change) => [change.entityType + change.entityId, change]))
        return { ...answer, changes: [...newest.values()] }
      }
      const app = await anAppThatShares(await ana.unlock())
      // The spy calls whatever `show` holds at that moment. The steps below can thus change what
      // the server shows without a new spy.
      let show: Tamper = newestOf
      tamper(app, (answer) => show(answer))
      await refreshVault(app)

      for (const step of steps.split(' ')) {
        // So that the page has something new to remember.
        const fresh = changeOf(await aLogin('Fresh'))
        if (step === 'revoke') await ana.phone.revokeItem('Bank', ben)
        others.push(fresh)
        // Compares by identity, which works because `newestOf` passes the change objects on
        // without copying them. The fresh item must stay visible: it has to open for its key to be
        // remembered, and that makes the device write its memory of keys while the others are
        // hidden.
        const asShown = (change: SyncChange) => (step === 'hide' && change !== fresh ? asDeleted(change) : change)
        show = (answer) => ({ ...answer, changes: newestOf(answer).changes.map(asShown) })
        await refreshVault(app)
        expect(staleWarning(app)).toBe('')
      }

      // The old record comes last and is five edits on. The feed no longer holds the versions that
      // would show the change of key, so the device can notice it only by the keys it kept through
      // both steps.
      show = (answer) => ({ ...answer, changes: [...newestOf(answer).changes, changeOf(old)] })
      await refreshVault(app)
      expect(staleWarning(app)).toContain('(1 record)')
      const put = vi.spyOn(app.api, 'putItem').mockImplementation(async (record) => ({ record, syncSeq: 1 }))
      await saveVaultItem(app, { type: 'login', title: 'Typed now' }, itemCalled(app, 'Old'))
      await expect(decryptSharedItem(put.mock.lastCall![0], bensKey)).rejects.toThrow('authentication failed')
    },
  )

  it('saves nothing under a key that the server had refused, and serves later with the same revision', async () => {
    const { ana, ben, cy } = await aCircle(server)
    await ana.phone.share(ben)
    await ana.phone.share(cy)
    // The first rotation fails before it reaches the server, but the spy keeps its arguments. They
    // hold a complete set of records under a key that was never accepted.
    const commit = vi.spyOn(ana.api, 'commitVaultRotation').mockRejectedValueOnce(new TypeError('Failed to fetch'))
    await expect(ana.phone.revoke(ben)).rejects.toThrow('Failed to fetch')
    // Cloned at once, so that nothing the second attempt does can change these records.
    const [, refused] = structuredClone(commit.mock.lastCall!)
    await ana.phone.revoke(ben, { alsoRevokeUserIds: [cy.userId] })
    // Makes the device remember the key that the server did accept, and shows that honest data
    // gives no warning.
    const honest = await anAppThatShares(await ana.unlock())
    expect(staleWarning(honest)).toBe('')

    // Cy would have kept access with the refused key.
    const sync = OrvaneTavraApi.prototype.sync
    // Replaced on the prototype, because the page that signs in next makes its own API object.
    // `this` is passed on, so each object still asks with its own account.
    const deceived = vi.spyOn(OrvaneTavraApi.prototype, 'sync').mockImplementation(async function (
      this: typeof ana.api,
    ) {
      const answer = await sync.call(this)
      for (const change of answer.changes) {
        const other = [refused.vault, ...refused.items].find(({ id }) => id === change.entityId)
        // Swaps a record only where the revisions are equal, so no revision gives it away. The
        // vault's key isn't the remembered one, so the vault counts as one record. Its items add
        // nothing, as `followItemKeys` leaves out vaults that can't be sealed for.
        if (other?.revision === change.revision) change.record = other
      }
      return answer
    })
    const app = await anAppThatShares(await ana.unlock())
    expect(staleWarning(app)).toContain('(1 record)')
    expect(await saveVaultItem(app, { type: 'login', title: 'Typed now' }, null)).toBeUndefined()
    deceived.mockRestore()
    // The refused key left no trace: `compareWithSeen` remembers key numbers only for vaults that
    // can be sealed for.
    expect(staleWarning(await anAppThatShares(await ana.unlock()))).toBe('')
  })
})

describe('what the system vault holds for sharing', () => {
  let ana: Person
  let ben: Person
  let cy: Person
  let app: App

  beforeEach(async () => {
    ;({ ana, ben, cy } = await aCircle(server))
    await ana.phone.confirm(ben)
    app = await anAppThatShares(await ana.unlock())
    expect(staleWarning(app)).toBe('')
  })
  const itemOf = (type: string) => ana.phone.items.find(({ payload }) => payload.type === type)!

  /** A server can't seal an item, but the record of a deleted one holds nothing that is sealed. */
  async function passOffAsDeleted(type: string) {
    const { record } = itemOf(type)
    // The deletion has a newer revision than the item, so by its revision it looks like progress.
    // The loss shows only because the device also remembers what the opened items held for
    // sharing.
    await ana.api.putItem(ana.phone.session.deleteItem(record), record.revision)
    await refreshVault(app)
  }

  it('may not lose confirmed keys: until they are back, nobody’s key counts as new', async () => {
    await passOffAsDeleted('__recipient_pins')
    expect(staleWarning(app)).toContain('(1 record)')
    const { items, arePinsStale } = app.state.get().open
    expect(recipientPinsIn(items, arePinsStale).payload).toBeNull()

    const vault = app.state.get().remote.vaults.get(ana.vaultId)!
    const { problem } = await giveAccess(app, { type: 'vault', vault }, await lookUpRecipient(app, cy.userId))
    expect(problem?.text).toContain('sharing is paused')
    // A warning must not wear off: an answer that lacks the confirmed keys doesn't lower what is
    // remembered, so the next refresh counts the same record again.
    await refreshVault(app)
    expect(staleWarning(app)).toContain('(1 record)')
  })

  it('may not lose the person’s own sharing identity', async () => {
    await passOffAsDeleted('__sharing_identity')
    expect(staleWarning(app)).toContain('(1 record)')
  })

  it('may be written anew and merged by another device', async () => {
    const { phone } = ana
    const { session, api } = phone
    const pins = itemOf('__recipient_pins')
    // Starts from null instead of the existing pins, like a device that doesn't know them yet. For
    // a while there are two such items, until the phone confirms Cy with both at hand.
    const extra = await session.createItem(
      pins.record.vaultId,
      crypto.randomUUID(),
      withRecipientPin(null, (await api.getSharingIdentity(cy.userId))!),
    )
    await api.putItem(extra)
    await refreshVault(app)
    await phone.refresh()
    await phone.confirm(cy)

    const identity = itemOf('__sharing_identity')
    // The copy is stored before the old record is deleted, so the server has an identity at every
    // moment. No warning may follow, since the content is still there, though under another id.
    await api.putItem(await session.createItem(identity.record.vaultId, crypto.randomUUID(), identity.payload))
    await api.putItem(session.deleteItem(identity.record), identity.record.revision)
    await refreshVault(app)
    expect(staleWarning(app)).toBe('')
  })
})
