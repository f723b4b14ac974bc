/*
 * Tests both limits on sharing, once for vaults and once for items, with the same two scenarios.
 * `vault` and `item` offer the same four methods, which `describe.each` spreads into its cases
 * together with the ids and the maximum of each kind. Long lists are written straight into the
 * tables by `storeOldShares`, which passes by the limits; the shares under test then go through
 * the store and meet them.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { query } from '../../database/query.ts'
import { ShareLimitError } from '../../lib/refusals.ts'
import { CiphertextStore } from '../../store/ciphertext-store.ts'
import { aMembership, anItemShare, aVaultKeyEnvelope } from '../../store/test/a-share.ts'
import { anItem, aVault } from '../../store/test/records.ts'

let store: CiphertextStore

beforeEach(() => {
  store = new CiphertextStore()
  addVault('ada', 'ada-home', 'ada-login')
  addVault('eve', 'eve-home', 'eve-login')
  // Eve needs a second vault and item, so that she can try one share more with a person after the
  // first has used up the limit.
  addVault('eve', 'eve-work', 'eve-mail')
})

function addVault(userId: string, vaultId: string, itemId: string) {
  store.putVault(userId, vaultId, aVault({ id: vaultId, userId }))
  store.putItem(userId, itemId, anItem({ id: itemId, vaultId, userId }))
}

const vault = {
  share(ownerUserId: string, vaultId: string, member: string) {
    const place = { ownerUserId, vaultId }
    store.commitVaultShare(ownerUserId, vaultId, aMembership(member, place), aVaultKeyEnvelope(member, place))
  },
  // Works once for each share, since it replaces revision 1 by revision 2.
  takeBack(ownerUserId: string, vaultId: string, member: string) {
    const membership = aMembership(member, { ownerUserId, vaultId, revision: 2, status: 'revoked' })
    store.putVaultMembership(ownerUserId, vaultId, member, membership, 1)
  },
  people: () => store.listVaultMemberships('eve', 'eve-home'),
  received: () => store.listIncomingVaultShares('ben'),
}
const item = {
  share(ownerUserId: string, itemId: string, recipient: string) {
    store.putItemShare(ownerUserId, itemId, recipient, anItemShare(recipient, { itemId }))
  },
  takeBack(ownerUserId: string, itemId: string, recipient: string) {
    const share = anItemShare(recipient, { itemId, revision: 2, status: 'revoked' })
    store.putItemShare(ownerUserId, itemId, recipient, share, 1)
  },
  people: () => store.listItemShares('eve', 'eve-login'),
  received: () => store.listIncomingItemShares('ben'),
}

/** Shares that Eve stored before there were limits. `person` and `thing` are SQL: `n` counts from 1 to `count`. */
function storeOldShares(count: number, person: string, thing: string) {
  const numbers = `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})`
  // The INSERT statements name no columns, so these values must keep the order of the tables'
  // columns, which both tables have to share.
  const columns = `${thing}, ${person}, 'eve', 1, 1, 'active'`
  const record = '{"status":"active"}'
  const save = (sql: string) =>
    query(store.db, `${sql} ${numbers} SELECT ${columns}, '${record}', '' FROM numbers`).run()
  // Both tables get the rows whichever kind is tested. Each limit counts in its own table, so the
  // other rows don't matter.
  save('INSERT INTO vault_memberships')
  save('INSERT INTO item_shares')
  query(
    store.db,
    `INSERT INTO vault_key_envelopes SELECT vault_id, member_user_id, 1, '{}', '' FROM vault_memberships`,
  ).run()
}

describe.each([
  { what: 'vault', ...vault, own: 'eve-home', next: 'eve-work', adas: 'ada-home', max: 200 },
  { what: 'item', ...item, own: 'eve-login', next: 'eve-mail', adas: 'ada-login', max: 1000 },
])('a $what', ({ what, share, takeBack, people, received, own, next, adas, max }) => {
  it('is shared with 2000 people at most, and older lists that are longer can be read and shortened', () => {
    // One vault or item with the people person-1 to person-2100, which is 100 over the limit.
    storeOldShares(2100, "'person-' || n", `'${own}'`)
    expect(people()).toHaveLength(2100)
    const full = new ShareLimitError(`This ${what} was shared with 2000 people, and can't be shared with more.`)
    expect(() => share('eve', own, 'ben')).toThrow(full)
    takeBack('eve', own, 'person-7')
    // Taking back changes a row that exists, so the limit doesn't stop it. It leaves 2099 active
    // shares but still 2100 rows, and rows are what is counted, so Ben is refused again.
    expect(people().filter(({ status }) => status === 'active')).toHaveLength(2099)
    expect(() => share('eve', own, 'ben')).toThrow(full)
  })

  it(`comes from one account to one person ${max} times at most, and others can still share with that person`, () => {
    // For vaults, 199 old shares and the next one make 200, and the one after that is refused.
    storeOldShares(max - 1, "'ben'", "'thing-' || n")
    share('eve', own, 'ben')
    const full = `You share ${max} ${what}s with this person, the most that is possible. Revoke one first.`
    expect(() => share('eve', next, 'ben')).toThrow(new ShareLimitError(full))
    // The count is kept for each pair of owner and person. Eve can therefore still share with
    // Cleo, and Ada with Ben.
    share('eve', next, 'cleo')
    share('ada', adas, 'ben')
    expect(received()).toHaveLength(max + 1)

    // Only active shares count towards this limit, so one revoked share makes room for one new
    // share, and Ben's list is as long as before.
    takeBack('eve', own, 'ben')
    share('eve', next, 'ben')
    expect(received()).toHaveLength(max + 1)
  })
})
