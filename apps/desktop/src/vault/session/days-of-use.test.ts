/**
 * The main process uses a key for days. Meanwhile the owner's phone changes the key, and gives the vault a new one whenever a
 * friend is shut out of it. The vault is locked at any moment, and the server fails in every way. The number of a run is the
 * seed of its random choices.
 */
import { createDurableRowsStore } from '@orvane-tavra/durable-rows'
import type { SyncAnswer } from '@orvane-tavra/web-core/records'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { aFolder } from '../../../../../packages/local-agents/test/a-folder.ts'
import { Device } from '../../../../../packages/web-core/src/sharing-workflow/test/a-person.ts'
import { startAccountServer } from '../../../../server/test/account-server.ts'
import { createRenewableFreshness } from '../freshness/vault-freshness.ts'
import { aMainVault, anOwner } from './test/an-owner.ts'

let server: Awaited<ReturnType<typeof startAccountServer>>
beforeAll(async () => {
  server = await startAccountServer({ NODE_ENV: 'test' })
})
afterAll(() => server.stop())

type Read = () => Promise<SyncAnswer>

it.each([1, 2])('lends the newest key or none, and works again as soon as the server does: run %i', async (run) => {
  const random = randomNumbers(run)
  const oneOf = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!

  const [ada, ben] = [await anOwner(server, `ada-${run}@example.org`), await anOwner(server, `ben-${run}@example.org`)]
  const phone = new Device(ada.api, ada.session, ada.vault.id)
  await new Device(ben.api, ben.session, ben.vault.id).refresh()
  // The secret is a number that counts up, so a lent key tells how old it is.
  const { id } = await ada.add({ type: 'api_secret', secret: '1' })
  // Taken while the key is still 1. The change before the loop makes it outdated for the rest of
  // the run.
  const oldFeed = await ada.api.sync()
  let newest = 1

  const troubles: Record<string, (read: Read) => Promise<SyncAnswer>> = {
    'the server hangs': () => new Promise((_done, fail) => setTimeout(fail, 30, new Error('too late'))),
    'it restarts': () => Promise.reject(new TypeError('network error')),
    'it answers with older data': async () => oldFeed,
    async 'it leaves out the newest change'(read) {
      const { cursor, changes } = await read()
      // The cursor is still that of the full answer, although its last change is missing.
      return { cursor, changes: changes.slice(0, -1) }
    },
    async 'it ends the session'(read) {
      await ada.accounts.logoutOthers(ada.signedIn.sessionToken)
      return read()
    },
  }
  // Stays until peace or another trouble comes, so several uses can meet the same one.
  let trouble: (typeof troubles)[string] | null = null
  const transact = createDurableRowsStore({ file: `${await aFolder()}/freshness.json` })
  const { vault } = aMainVault(server, {
    validateSnapshot: createRenewableFreshness({ transact }).validateSnapshot,
    onStep: (step, read) => (step === 'sync' && trouble ? (trouble(read as Read) as ReturnType<typeof read>) : read()),
  })

  const uses: Promise<string>[] = []
  function use(): Promise<string> {
    // Noted at the start, because the key may change while the use is under way. A newer key than
    // this is fine, an older one is not.
    const before = newest
    // Without a context the vault is asked all the same, and has to refuse by itself.
    const { ownerId = '', generation: sessionGeneration = 0 } = vault.context() ?? {}
    const connection = { connectionId: 'one', app: 'codex', provider: 'openai', itemId: id }
    const lent = vault.withApiSecret({ ownerId, sessionGeneration, ...connection }, ({ secret }) => secret)
    // Both outcomes become text. So a use can wait in `uses` without a rejection that nobody
    // handles.
    return lent.then(
      (key) => (Number(key) >= before ? 'newest' : `${key} in place of ${before}`),
      ({ message }) => message,
    )
  }

  async function changeKey() {
    await phone.refresh()
    const { record } = phone.items.find((item) => item.record.id === id)!
    await ada.edit(record, { type: 'api_secret', secret: String(newest + 1) })
    // Raised only after the edit has completed, so that no use expects a key the server doesn't
    // have yet.
    newest++
  }
  async function shutFriendOut() {
    await phone.refresh()
    await phone.share(ben)
    await phone.revoke(ben)
  }
  async function makePeace() {
    trouble = null
    // `splice` empties the list, so each answer is checked once. A refusal is allowed here, but "3
    // in place of 4" matches neither pattern.
    const answers = await Promise.all(uses.splice(0))
    for (const answer of answers) expect(answer).toMatch(/^newest$|^Vault operation unavailable\.$/)
    server.clock.advance(15 * 60_000)
    if (!vault.isUnlocked()) await vault.signIn(ada.credentials)
    // With the trouble gone and the vault unlocked, a refusal no longer counts as an answer.
    expect(await use()).toBe('newest')
  }

  await changeKey()
  await makePeace()
  for (let step = 0; step < 40; step++) {
    // Not awaited, so that what happens next can hit the use midway.
    uses.push(use())
    // Repeated names weigh more: of nine entries, three are trouble and one is a lock.
    const happening = oneOf(['change', 'change', 'shut out', 'lock', 'trouble', 'trouble', 'trouble', 'peace', 'peace'])
    if (happening === 'change') await changeKey()
    else if (happening === 'shut out') await shutFriendOut()
    else if (happening === 'lock') vault.lock()
    else if (happening === 'trouble') trouble = oneOf(Object.values(troubles))
    else await makePeace()
  }
  // Checks the uses that are left, before the server stops.
  await makePeace()
})

function randomNumbers(seed: number) {
  let state = seed
  return () => {
    // A seed of 1 gives 48,271 first, and then 182,605,794. The state never reaches 0 or the
    // modulus, so the result stays below 1 and `oneOf` within its list.
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}
