/*
 * Runs the main process's vault against a real account server and checks what it lends, when it
 * refuses, and what a lock leaves behind. One server and one owner, `ada`, are shared by the
 * tests, so items and devices pile up between them and device counts are compared with a count
 * taken first. A typical test lets `ada` change records as another device, signs a separate vault
 * in through `anUnlockedVault`, and then prepares and tries a use. Where timing matters, `onStep`
 * wraps a step of the vault (login, sync, accept, unlock or authorise) to delay it, alter its
 * answer or lock in the middle of it.
 */
import { stat } from 'node:fs/promises'
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import { generateTotp } from '@orvane-tavra/web-core'
import { AccountClient } from '@orvane-tavra/web-core/accounts'
import type { LiveItemRecord, SyncAnswer, SyncChange } from '@orvane-tavra/web-core/records'
import { decryptSharedItem, unlockVault } from '@orvane-tavra/web-core/vault'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { rawKeyAdapter } from '../../../../../packages/web-core/src/vault/raw-key-adapter.ts'
import { onAnotherDevice } from '../../../../../packages/web-core/test/a-vault.ts'
import { anItem } from '../../../../server/src/store/test/records.ts'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { ItemUnavailableError, type KeyUse } from '../../lending/lending-vault.ts'
import { createRenewableFreshness } from '../freshness/vault-freshness.ts'
import { createMainGatewayVault } from './main-gateway-vault.ts'
import { finishProofElsewhere } from './password-work.ts'
import { aMainVault, anOwner, type Step } from './test/an-owner.ts'

/**
 * Compared with `toEqual`, since the vault makes a new error for each refusal. Wrong passwords,
 * expired sign-ins and locks all have to look like this one.
 */
const UNAVAILABLE = new Error('Vault operation unavailable.')
/**
 * Holds no secret, so each test adds its own and can tell versions apart by it. Passed as it is,
 * it makes an update without a secret.
 */
const API_KEY = { type: 'api_secret', title: 'Open models', service: 'openai', endpoint: 'https://api.example/v1' }

let server: Awaited<ReturnType<typeof startAccountServer>>
let ada: Awaited<ReturnType<typeof anOwner>>

beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
  ada = await anOwner(server, 'ada@example.org')
})
afterAll(() => server.stop())
// So much time passes that no rate limit of an earlier test still holds.
beforeEach(() => server.clock.advance(15 * 60_000))

/**
 * Signs `ada` in on a new vault and adds two helpers that belong to that vault alone. `changes`
 * replaces parts of the vault before the sign-in, so an `onStep` given here also sees the steps of
 * signing in; tests that mean a later step switch their interference on afterwards.
 */
async function anUnlockedVault(changes?: Parameters<typeof aMainVault>[1]) {
  const main = aMainVault(server, changes)
  expect(await main.vault.signIn(ada.credentials)).toEqual({ status: 'unlocked' })
  // Takes the generation at the moment of the call. A use made before a lock therefore stays tied
  // to the ended generation, while one made after the next sign-in is current. Needs a vault with
  // an owner, since `context()` is null without one.
  const useOf = (itemId: string): KeyUse => {
    const { ownerId, generation } = main.vault.context()!
    return { ownerId, sessionGeneration: generation, itemId, connectionId: 'one', app: 'codex', provider: 'openai' }
  }
  // Makes a new use for each call, and takes the string out inside the callback: the lent object
  // is blanked as soon as the callback is over, but a string already read from it stays.
  return { ...main, useOf, keyOf: (itemId: string) => main.vault.withApiSecret(useOf(itemId), ({ secret }) => secret) }
}

it('is made only with all that it needs', () => {
  // `accounts` only has to be there, while the other four must be functions. Nothing signs in
  // here, so empty ones will do.
  const parts = { accounts: {}, makeApi() {}, unlockVault() {}, validateSnapshot() {}, authorizeUse() {} }
  expect(createMainGatewayVault(parts as never).isUnlocked()).toBe(false)
  for (const missing of Object.keys(parts)) {
    const incomplete = { ...parts, [missing]: undefined }
    expect(() => createMainGatewayVault(incomplete as never), missing).toThrow('Trusted owner dependencies required')
  }
})

it('lends the newest version of a key, and keeps nothing of it', async () => {
  const first = await ada.add({ ...API_KEY, secret: 'sk-first' })
  const { vault, useOf, keyOf } = await anUnlockedVault()
  expect(await keyOf(first.id)).toBe('sk-first')
  // Saved after the sign-in, so the vault can know of it only by reading the records again for the
  // next use.
  await ada.edit(first, { ...API_KEY, secret: 'sk-second' })

  const lent = await vault.withApiSecret(useOf(first.id), async (key) => {
    expect(key).toEqual({
      kind: 'api_secret',
      service: 'openai',
      endpoint: 'https://api.example/v1',
      secret: 'sk-second',
    })
    // Handing out the lent object itself lets the test look at it after `withApiSecret` has
    // blanked it. A caller that keeps the object is left with an empty secret.
    return key
  })
  expect(lent.secret).toBe('')
  expect(await vault.describeApiSecret(first.id)).toEqual({
    title: 'Open models',
    service: 'openai',
    endpoint: 'https://api.example/v1',
    hasSecret: true,
  })
})

it('serves forty uses at once from a few readings', async () => {
  const { id } = await ada.add({ ...API_KEY, secret: 'sk-1' })
  const { watermark, keyOf } = await anUnlockedVault()
  // Counted after the sign-in, which has a feed of its own accepted. Forty uses that each read for
  // themselves would add 40, so a bound of 3 shows that uses share readings.
  const before = watermark.feeds
  expect(await Promise.all(Array.from({ length: 40 }, () => keyOf(id)))).toEqual(Array(40).fill('sk-1'))
  expect(watermark.feeds - before).toBeLessThanOrEqual(3)
})

it('never has a feed accepted after a newer one, although another device saves all the time', async () => {
  let record = await ada.add({ ...API_KEY, secret: 'sk-0' })
  let delayMs = 0
  const { watermark, keyOf } = await anUnlockedVault({
    onStep(step, run) {
      if (step !== 'accept' || delayMs === 0) return run()
      // The feed that is read first would be accepted last.
      delayMs -= 10
      return new Promise((resolve) => setTimeout(resolve, delayMs)).then(run) as ReturnType<typeof run>
    },
  })
  // Set only now, so that the sign-in isn't slowed down. The next accepts wait 30, 20, 10 and 0
  // ms, and later ones run at once. With uses starting little more than 5 ms apart, feeds accepted
  // side by side would finish in the reverse order.
  delayMs = 40
  const keys: Promise<string>[] = []
  for (let n = 1; n <= 4; n++) {
    keys.push(keyOf(record.id))
    await new Promise((resolve) => setTimeout(resolve, 5))
    record = await ada.edit(record, { ...API_KEY, secret: `sk-${n}` })
  }
  // Each use runs beside a save and may see the version before or after it, so only the form of
  // the key is certain. The use after the last save has to find exactly `sk-4`.
  expect(await Promise.all(keys)).toEqual(Array(4).fill(expect.stringMatching(/^sk-\d$/)))
  expect([await keyOf(record.id), watermark.hasStopped]).toEqual(['sk-4', false])
})

it('still works after ten thousand saves', async () => {
  const { id } = await ada.add({ ...API_KEY, secret: 'sk-first' })
  // Writes straight to the store. The last argument is the revision that the record replaces:
  // revision 2 goes over 1, and so on up to 10,001 over 10,000.
  const save = (record: LiveItemRecord) => server.store.putItem(ada.userId, id, record, record.revision - 1)
  for (let revision = 2; revision <= 10_000; revision++)
    save(anItem({ id, vaultId: ada.vault.id, userId: ada.userId, revision }))
  // The one record after the first that `ada`'s session has sealed with a key in it. The vault can
  // lend it only by getting to the end of that long row of revisions.
  save(await ada.session.createItem(ada.vault.id, id, { ...API_KEY, secret: 'sk-newest' }, 10_001))
  const { keyOf } = await anUnlockedVault()
  expect(await keyOf(id)).toBe('sk-newest')
})

it('follows a vault to its new key: opens what is under either, and seals only under the new one', async () => {
  const old = await ada.add({ ...API_KEY, secret: 'sk-under-the-old-key' })
  const { vault, keyOf } = await anUnlockedVault()
  // Opened before the vault key changes and never given the new vault record. It stands for a
  // device that knows the old key alone.
  const { session: shutOut } = await onAnotherDevice(ada, rawKeyAdapter)
  const rotated = await ada.session.rotateVaultKey(ada.vault, [])
  await ada.api.putVault(rotated.vault, ada.vault.revision)
  await ada.session.takeVaultRecords([rotated.vault])
  const recent = await ada.add({ ...API_KEY, secret: 'sk-under-the-new-key' })

  // This vault signed in before the change, so it learns the new key while reading: `readLatest`
  // hands the vault records of the feed to the session before an item is opened.
  expect(await keyOf(recent.id)).toBe('sk-under-the-new-key')
  expect(await keyOf(old.id)).toBe('sk-under-the-old-key')
  const saved = await vault.withOwner(async ({ session, api, readLatest, writeAlone }) => {
    await readLatest()
    const record = await session.createItem(ada.vault.id, crypto.randomUUID(), { ...API_KEY, secret: 'sk-saved-here' })
    await writeAlone(() => api.putItem(record))
    return record
  })
  expect(await ada.session.decryptItem(saved)).toMatchObject({ secret: 'sk-saved-here' })
  // The counterpart of the line before. That `ada` can open the record would also hold under the
  // old key; that a session with only the old key fails shows which one sealed it.
  await expect(shutOut.decryptItem(saved)).rejects.toThrow('authentication failed')

  // A sign-in after the change starts with both keys to find, since it reads the vault records
  // from the beginning and not just the newest one.
  const later = await anUnlockedVault()
  expect(await later.keyOf(old.id)).toBe('sk-under-the-old-key')
})

it.each([
  ['', false],
  [', also once other records have taken the room for keys', true],
])(
  'seals nothing under the key of an item that was taken back, when the server brings it back after a restart%s',
  async (_when, isFull) => {
    const first = await ada.add({ ...API_KEY, secret: 'sk-first' })
    // A copy that outlives the callback. At the end it serves to try whether the saved record can
    // still be opened with the key that the item had first.
    const keptKey = await ada.session.withItemKey(first, (key) => new Uint8Array(key))
    // Never sent to the server. Two updates lift it above the rotated record: `first` has revision
    // 1, the rotation makes 2, and this one has 3, so it passes for something newer although it
    // carries the earlier key.
    const refused = await ada.session.updateItem(await ada.session.updateItem(first, API_KEY), API_KEY)
    const file = `${await aFolder()}/freshness.json`
    const transact = createDurableRowsStore({ file })
    let maxBytes: number | undefined
    // Each call stands for a restart: a new vault and a new freshness check, with only the stored
    // rows carried over. `maxBytes` is read at each call, so a later change of it counts from the
    // next start on.
    const start = (onStep?: <Answer>(step: Step, run: () => Answer) => Answer) =>
      anUnlockedVault({
        validateSnapshot: createRenewableFreshness({ transact, maxBytes }).validateSnapshot,
        ...(onStep && { onStep }),
      })

    await start()
    await ada.api.putItem(await ada.session.rotateItemKey(first), first.revision)
    await start()
    if (isFull) {
      // One byte less than the rows take up now, so at the next start they no longer fit as they
      // are.
      maxBytes = (await stat(file)).size - 1
      await start()
    }
    // Here the server forgets the rotation: the feed keeps its other changes, but for this item it
    // brings the refused record with the earlier key.
    const { vault } = await start((step, run) => {
      if (step !== 'sync') return run()
      const answer = Promise.resolve(run() as Promise<SyncAnswer>).then(({ changes, ...rest }) => {
        const others = changes.filter(({ entityId }) => entityId !== first.id)
        const old = {
          seq: 9,
          entityType: 'item',
          entityId: first.id,
          revision: refused.revision,
          record: refused,
        } as const
        return { ...rest, changes: [...others, old] }
      })
      return answer as ReturnType<typeof run>
    })
    const saved = await vault.withOwner(async ({ session, readLatest }) => {
      const record = (await readLatest()).items.get(first.id) as LiveItemRecord
      // Makes sure that the vault did take up the record that was brought back. Otherwise the
      // checks below would pass without having tried anything.
      expect(record.revision).toBe(refused.revision)
      return session.updateItem(record, { ...API_KEY, secret: 'sk-typed-now' })
    })
    expect(await ada.session.decryptItem(saved)).toMatchObject({ secret: 'sk-typed-now' })
    await expect(decryptSharedItem(saved, keptKey)).rejects.toThrow('authentication failed')
  },
)

describe('a lock at any moment', () => {
  it.each<Step>(['login', 'sync', 'accept', 'unlock'])('ends a sign-in at once: %s', async (interrupted) => {
    const before = await ada.countDevices()
    let isStepOver = false
    const { vault } = aMainVault(server, {
      onStep(step, run) {
        // The step is started before the lock, so its answer is still on its way when the
        // generation ends.
        const answer = run()
        if (step !== interrupted) return answer
        vault.lock()
        void Promise.resolve(answer).then(() => (isStepOver = true))
        return answer
      },
    })
    // During these steps no owner is set yet, so `lock` has no session token to end. It is the
    // failing sign-in that releases the login's answer, even one that arrives later.
    await expect(vault.signIn(ada.credentials)).rejects.toEqual(UNAVAILABLE)
    // The refusal must not have waited for the step, which would otherwise hold up a lock for as
    // long as the server or the password work takes.
    expect(isStepOver).toBe(false)
    expect([vault.isUnlocked(), vault.context()]).toEqual([false, null])
    // Also the session that comes only now ends on the server.
    await expect.poll(async () => [isStepOver, await ada.countDevices()]).toEqual([true, before])
  })

  it.each<[string, Step, number]>([
    ['while the use is authorised', 'authorise', 1],
    ['while the feed is read', 'sync', 1],
    ['while the feed is accepted', 'accept', 1],
    ['while the use is authorised again', 'authorise', 2],
  ])('ends a use at once, and the next one works: %s', async (_about, interrupted, time) => {
    const { id } = await ada.add({ ...API_KEY, secret: 'sk-1' })
    let interrupt = (): unknown => null
    let times = 0
    const { vault, useOf, keyOf } = await anUnlockedVault({
      onStep(step, run) {
        // Counts only the chosen step. One use is authorised twice, before the reading and again
        // with the revision, so `time` 2 means the second question. Once the count has passed
        // `time`, later uses and sign-ins run undisturbed.
        if (step !== interrupted || ++times !== time) return run()
        return (interrupt() as ReturnType<typeof run>) ?? run()
      },
    })
    const callback = vi.fn()

    times = 0
    const caller = new AbortController()
    // `abort()` returns undefined, so the step still runs. The caller's own signal ends this one
    // use and leaves the vault unlocked, which is why the next key comes without a new sign-in.
    interrupt = () => caller.abort()
    await expect(vault.withApiSecret({ ...useOf(id), signal: caller.signal }, callback)).rejects.toEqual(UNAVAILABLE)
    expect(await keyOf(id)).toBe('sk-1')

    times = 0
    interrupt = () => {
      vault.lock()
      // A step that never answers. The use can end only through the lock, not because the step
      // came to an end.
      return new Promise(() => {})
    }
    const use = useOf(id)
    await expect(vault.withApiSecret(use, callback)).rejects.toEqual(UNAVAILABLE)
    await vault.signIn(ada.credentials)
    expect(await keyOf(id)).toBe('sk-1')
    // Same owner and same item, but the generation of before the lock, so the old use stays
    // refused after the new sign-in.
    await expect(vault.withApiSecret(use, callback)).rejects.toEqual(UNAVAILABLE)
    expect(callback).not.toHaveBeenCalled()
  })
})

it('signs in with the code of two-step sign-in, and asks for a new sign-in after a wrong one', async () => {
  const owner = await anOwner(server, 'two-step@example.org')
  const { secret } = await owner.accounts.twoStepSetup(owner.signedIn.sessionToken)
  // Follows the server's clock, which the test moves, and not the computer's.
  const code = () => generateTotp(secret, { timestamp: server.clock.now() }).token
  await owner.accounts.twoStepConfirm(owner.signedIn.sessionToken, code())
  const onLock = vi.fn()
  const { vault, accounts } = aMainVault(server, { onLock })
  const finish = vi.spyOn(accounts, 'finishTwoFactor')
  await expect(vault.completeSecondFactor(code())).rejects.toEqual(UNAVAILABLE)
  expect(finish).not.toHaveBeenCalled()

  server.clock.advance(60_000)
  expect(await vault.signIn(owner.credentials)).toEqual({ status: 'second_factor_required' })
  // One character over the limit of 100. It is refused before the challenge counts as in flight,
  // so nothing is sent and the sign-in goes on waiting for a code.
  await expect(vault.completeSecondFactor('1'.repeat(101))).rejects.toEqual(UNAVAILABLE)
  // Picks a code that is wrong for certain, even when the right one happens to be `000000`. This
  // one reaches the server, and its failure drops the challenge, so the right code after it comes
  // too late.
  await expect(vault.completeSecondFactor(code() === '000000' ? '000001' : '000000')).rejects.toEqual(UNAVAILABLE)
  await expect(vault.completeSecondFactor(code())).rejects.toEqual(UNAVAILABLE)
  expect(finish).toHaveBeenCalledOnce()

  await vault.signIn(owner.credentials)
  const unlocking = vault.completeSecondFactor(code())
  // The first call marks the challenge as in flight before it waits for anything, so the second is
  // refused without a request and the first still unlocks.
  await expect(vault.completeSecondFactor(code())).rejects.toEqual(UNAVAILABLE)
  expect([await unlocking, vault.isUnlocked()]).toEqual([{ status: 'unlocked' }, true])

  await vault.signIn(owner.credentials)
  // Exactly the 120,000 ms that a challenge lasts, and reaching the limit already counts as
  // expired. The timer runs in real time and hasn't fired, so it is the next code that finds this
  // out and locks.
  server.clock.advance(120_000)
  // This one comes from the sign-in just above, which ended the unlocked vault. The earlier
  // sign-ins found nothing to end, and the challenge dropped after the wrong code didn't count as
  // a lock.
  expect(onLock).toHaveBeenCalledTimes(1)
  await expect(vault.completeSecondFactor(code())).rejects.toEqual(UNAVAILABLE)
  expect(onLock).toHaveBeenCalledTimes(2)
  expect(finish).toHaveBeenCalledTimes(2)
})

it('signs in with the work for the password done by other processes', async () => {
  const accounts = new AccountClient({ baseUrl: server.url, finishProof: finishProofElsewhere })
  const { vault } = aMainVault(server, { accounts, unlockVault })
  expect(await vault.signIn(ada.credentials)).toEqual({ status: 'unlocked' })
  // A failure has to come back from the other process too, and look like any other refusal.
  await expect(vault.signIn({ ...ada.credentials, password: 'wrong' })).rejects.toEqual(UNAVAILABLE)
})

describe('a sign-in is refused', () => {
  it.each<[string, Partial<{ email: string; password: string }>]>([
    ['with a wrong password', { password: 'wrong' }],
    ['with too long an address', { email: 'a'.repeat(321) }],
    ['with too long a password', { password: 'a'.repeat(4097) }],
  ])('%s, and has ended the one before it', async (_about, wrong) => {
    const onLock = vi.fn()
    const { vault } = await anUnlockedVault({ onLock })
    await expect(vault.signIn({ ...ada.credentials, ...wrong })).rejects.toEqual(UNAVAILABLE)
    expect(vault.context()).toBeNull()
    // `signIn` locks before it looks at the credentials, so the earlier session is gone even when
    // the address or the password is one character over its limit and no request is made.
    expect(onLock).toHaveBeenCalledOnce()
  })

  // Changes the records of one type in place, so the feed that the vault gets is the server's own
  // but for that one detail.
  const withChange = (entityType: string, change: (record: SyncChange['record']) => void) => (feed: SyncAnswer) => {
    for (const { record } of feed.changes.filter((found) => found.entityType === entityType)) change(record)
  }
  it.each<[string, (feed: SyncAnswer) => void]>([
    [
      'without keys',
      (feed) => (feed.changes = feed.changes.filter(({ entityType }) => entityType !== 'userKeyBundle')),
    ],
    [
      'with keys that would take hours',
      withChange('userKeyBundle', (bundle) =>
        Object.assign(bundle, { kdf: { memoryKiB: 8, iterations: 1e9, parallelism: 1 } }),
      ),
    ],
    ["with somebody else's records", withChange('vault', (vault) => (vault.userId = 'eve'))],
    ['with a vault of an invented revision', withChange('vault', (vault) => (vault.revision = 2 ** 20 + 1))],
  ])('when the server answers %s, and leaves no device signed in', async (_about, spoil) => {
    const before = await ada.countDevices()
    const unlocked = vi.fn()
    const { vault } = aMainVault(server, {
      onStep(step, run) {
        // Notes whether the password work was begun. All these feeds have to be refused before it,
        // above all the one whose settings would make that work endless.
        if (step === 'unlock') unlocked()
        if (step !== 'sync') return run()
        const answer = async () => {
          const feed = (await run()) as SyncAnswer
          spoil(feed)
          return feed
        }
        return answer() as ReturnType<typeof run>
      },
    })
    await expect(vault.signIn(ada.credentials)).rejects.toEqual(UNAVAILABLE)
    expect(unlocked).not.toHaveBeenCalled()
    // The refused sign-in had already made a session on the server. Its logout runs in the
    // background, so the count is settled only after this.
    await vault.loggedOut()
    expect(await ada.countDevices()).toBe(before)
  })
})

it('locks when the server ends the session, and when the sign-in expires', async () => {
  const onLock = vi.fn()
  const { vault, useOf } = await anUnlockedVault({ onLock })
  await ada.accounts.logoutOthers(ada.signedIn.sessionToken)
  // The item's id doesn't matter: the server refuses the reading before an item is looked up, and
  // that answer makes the vault lock itself.
  await expect(vault.withApiSecret(useOf('any'), () => {})).rejects.toEqual(UNAVAILABLE)
  expect([vault.context(), onLock.mock.calls.length]).toEqual([null, 1])

  const soon = new Date(server.clock.now() + 300).toISOString()
  const short = aMainVault(server, {
    onLock,
    onStep(step, run) {
      const answer = run()
      if (step !== 'login') return answer
      return Promise.resolve(answer).then((signedIn) => ({ ...signedIn, expiresAt: soon })) as typeof answer
    },
  })
  await short.vault.signIn(ada.credentials)
  expect(short.vault.isUnlocked()).toBe(true)
  // `context()` doesn't look at the clock, so null here means that the timer really locked,
  // without anybody calling the vault. Both vaults share `onLock`: one call from the first, one
  // from this.
  await expect.poll(() => [short.vault.context(), onLock.mock.calls.length]).toEqual([null, 2])
})

it('is locked for everybody once the sign-in has expired, also in the middle of a use', async () => {
  const { id } = await ada.add({ ...API_KEY, secret: 'sk-1' })
  const now = vi.fn(server.clock.now)
  let interrupted: Step | null = null
  const { vault, useOf, keyOf } = await anUnlockedVault({
    clock: now,
    onStep(step, run) {
      // Moves only the vault's clock. The expiry timer goes by real time and doesn't fire, so each
      // refusal below comes from comparing the time at the moment of use.
      if (step === interrupted) now.mockReturnValue(server.clock.now() + 31 * 24 * 60 * 60_000)
      return run()
    },
  })
  const use = useOf(id)
  interrupted = 'accept'
  await expect(keyOf(id)).rejects.toEqual(UNAVAILABLE)
  expect(vault.isUnlocked()).toBe(false)
  await expect(vault.withApiSecret(use, () => {})).rejects.toEqual(UNAVAILABLE)
  await expect(vault.withOwner(() => {})).rejects.toEqual(UNAVAILABLE)
})

describe('an item', () => {
  it('is lent only if it is a key that is still there, in a vault of the owner', async () => {
    const key = { ...API_KEY, secret: 'sk-1' }
    // The login also has a field named `secret`, so having one isn't enough: the type of the item
    // decides.
    const [deleted, login] = [await ada.add(key), await ada.add({ type: 'login', secret: 'sk-1' })]
    await ada.api.putItem(ada.session.deleteItem(deleted), deleted.revision)
    const system = await ada.session.createVault('__system')
    await ada.api.putVault(system)
    const internal = await ada.session.createItem(system.id, crypto.randomUUID(), key)
    await ada.api.putItem(internal)

    const callback = vi.fn()
    const { vault, useOf } = await anUnlockedVault()
    for (const id of [deleted.id, login.id, internal.id, 'unknown', '__internal', '']) {
      await expect(vault.withApiSecret(useOf(id), callback), id).rejects.toEqual(UNAVAILABLE)
      // Describing takes the same way as lending, only without asking for permission. This is the
      // one kind of error that callers can tell from the general refusal.
      await expect(vault.describeApiSecret(id), id).rejects.toThrow(ItemUnavailableError)
    }
    expect(callback).not.toHaveBeenCalled()
  })

  it('is lent only to who may use it, before and after its version is known', async () => {
    const { id } = await ada.add({ ...API_KEY, secret: 'sk-1' })
    const authorizeUse = vi.fn((_use: object): unknown => true)
    const { useOf, keyOf, watermark } = await anUnlockedVault({ authorizeUse })
    const use = useOf(id)
    expect(await keyOf(id)).toBe('sk-1')
    // Asked twice for one use: first with the use alone, then with the revision of the record that
    // was found.
    expect(authorizeUse.mock.calls).toEqual([[use], [{ ...use, recordRevision: 1 }]])

    // `'yes'` is truthy but not `true`, and only `true` counts. Here the first question passes and
    // the second fails, after the item has been opened.
    authorizeUse.mockReturnValueOnce(true).mockReturnValueOnce('yes')
    await expect(keyOf(id)).rejects.toEqual(UNAVAILABLE)
    // A refusal at the first question must come before any reading, so the number of accepted
    // feeds stays as it was.
    authorizeUse.mockReturnValueOnce(false)
    const before = watermark.feeds
    await expect(keyOf(id)).rejects.toEqual(UNAVAILABLE)
    expect(watermark.feeds).toBe(before)
  })
})

it('passes on what goes wrong while a key is lent, but nothing of logins or the vault', async () => {
  const { id } = await ada.add({ ...API_KEY, secret: 'sk-1' })
  const login = await ada.add({ type: 'login', url: 'bank.example', username: 'ada', password: 'pw' })
  const { vault, useOf } = await anUnlockedVault()
  const refusal = Object.assign(new Error('over budget'), { status: 402 })
  const lent: object[] = []
  const fail = async (secret: object) => {
    lent.push(secret)
    throw refusal
  }
  // `toBe` asks for the very same error, with its status. For an API key the callback runs outside
  // the part that replaces errors; a login or the owner's view has its errors replaced.
  await expect(vault.withApiSecret(useOf(id), fail)).rejects.toBe(refusal)
  const page = { site: 'bank.example', origin: 'https://bank.example' }
  await expect(vault.withLogin({ ...useOf(login.id), ...page }, fail)).rejects.toEqual(UNAVAILABLE)
  // The callback kept the lent objects. After its failure their secrets are blank, while the
  // username, which isn't one, is still there.
  expect(lent).toMatchObject([{ secret: '' }, { username: 'ada', password: '' }])
  await expect(vault.withOwner(fail)).rejects.toEqual(UNAVAILABLE)
})

describe('the owner’s view', () => {
  it('lets a write and its acknowledgement pass while no feed is read', async () => {
    const { vault, watermark } = await anUnlockedVault()
    const events: string[] = []
    await vault.withOwner(async ({ readLatest, writeAlone }) => {
      const write = (name: string) =>
        writeAlone(async () => {
          // Compares the count across a pause of 10 ms, time enough for a feed to slip in if
          // reading weren't held back during a write.
          const { feeds } = watermark
          await new Promise((resolve) => setTimeout(resolve, 10))
          expect(watermark.feeds).toBe(feeds)
          events.push(name)
        })
      const read = () => readLatest().then(() => events.push('read'))
      // Asked for ahead of the others. Its failure has to reach its own caller only, and let the
      // steps behind it go on.
      const refused = writeAlone(() => Promise.reject(new Error('revision_conflict')))
      await Promise.all([read(), write('first'), write('second'), read(), expect(refused).rejects.toThrow('revision')])
      await read()
    })
    // Both early reads come before the writes, even the one asked for after them. The writes keep
    // their order, and the last read waits until they are over.
    expect(events).toEqual(['read', 'read', 'first', 'second', 'read'])
  })

  it('ends with a lock, whatever is still under way', async () => {
    const { vault } = await anUnlockedVault()
    const write = vi.fn()
    const lent = vault.withOwner(async ({ validateSession, readLatest, writeAlone }) => {
      // Never completes, so the reading and the second write are stuck behind it until the lock.
      // The empty `catch` takes the rejection that the lock brings, which nobody else waits for.
      const hanging = writeAlone(() => new Promise(() => {}))
      hanging.catch(() => {})
      const waiting = Promise.allSettled([readLatest(), writeAlone(write)])
      expect(validateSession()).toBe(true)
      setTimeout(vault.lock)
      expect((await waiting).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
      expect(validateSession()).toBe(false)
      return 'too late'
    })
    await expect(lent).rejects.toEqual(UNAVAILABLE)
    // The hanging write belonged to the ended session. Each sign-in gets its own row of steps, so
    // the new one can read at once.
    expect(await vault.signIn(ada.credentials)).toEqual({ status: 'unlocked' })
    expect((await vault.withOwner(({ readLatest }) => readLatest())).keyBundle).toEqual(ada.keyBundle)
    expect(write).not.toHaveBeenCalled()
  })
})

it('leaves no device signed in, although each lock ends the requests of the one before', async () => {
  const before = await ada.countDevices()
  const { vault, transport } = await anUnlockedVault()
  expect(await ada.countDevices()).toBe(before + 1)
  vault.lock()
  // The lock's own logout is a request too. Cancelling three times, with a turn for waiting
  // promises before each, tries to catch it at different moments.
  for (let locks = 0; locks < 3; locks++) {
    await Promise.resolve()
    transport.cancelAll()
  }
  await vault.loggedOut()
  expect(await ada.countDevices()).toBe(before)
})

it('ends a session with the next sign-in when the lock found no network', async () => {
  const before = await ada.countDevices()
  const { vault, accounts } = await anUnlockedVault()
  // Fails as a request without a network does. `loggedOut` completes all the same, and the session
  // stays open on the server for now.
  const logout = vi.spyOn(accounts, 'logout').mockRejectedValue(new TypeError('network error'))
  vault.lock()
  await vault.loggedOut()
  logout.mockRestore()
  // A successful sign-in also ends the sessions left over from before. The count at the end is
  // back to `before` only if both that session and this new one are gone.
  await vault.signIn(ada.credentials)
  vault.lock()
  await vault.loggedOut()
  expect(await ada.countDevices()).toBe(before)
})
