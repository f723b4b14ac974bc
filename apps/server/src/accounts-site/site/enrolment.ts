/**
 * Enrolling in one of our applications.
 *
 * A client that lost the answer sends the same request again and gets the same answer. The expected generation keeps an
 * outdated page from enrolling somebody again after a deletion that the page doesn't show yet.
 */
import { query } from '../../database/query.ts'
import { immediate } from '../../database/transaction.ts'
import { exactObject } from '../../http/bodies.ts'
import { route } from '../../http/routes.ts'
import { sha256Hex } from '../../lib/tokens.ts'
import type { CiphertextStore } from '../../store/ciphertext-store.ts'
import { isPositiveSafeInteger, isUuid, type PlainObject, ValidationError } from '../../validate/checks.ts'
import type { Client } from '../clients/entries.ts'
import { AuthorityError } from '../common/authority-error.ts'
import { siteJson } from '../common/site-answers.ts'
import { SIGNED_IN, type SignedIn, type SiteRequest, type SiteRoute } from '../common/site-request.ts'

type App = 'mirel' | 'kol'

interface KeyRow {
  body_hash: string
  generation: number
}

interface EnrolmentServices {
  store: CiphertextStore
  clients: ReadonlyMap<string, Client>
}

type EnrolmentRequest = SiteRequest & SignedIn & EnrolmentServices

export const enrolmentRoutes: readonly SiteRoute<EnrolmentServices>[] = [
  route('POST', '/v1/apps/mirel/enrol', SIGNED_IN, (asked) => enrol(asked, 'mirel')),
  route('POST', '/v1/apps/kol/enrol', SIGNED_IN, enrolInKol),
]

/**
 * Where Kol isn't registered the route answers as if it didn't exist, before the body is looked
 * at. Mirel has no such check.
 */
function enrolInKol(asked: EnrolmentRequest) {
  if (!asked.clients.has('kol')) throw new AuthorityError('not_found')
  return enrol(asked, 'kol')
}

function enrol({ accounts, store, session, body }: EnrolmentRequest, app: App) {
  const { accountId } = session
  const { expectedGeneration, idempotencyKey } = enrolmentOf(body)
  const { db } = store
  const findKey = query<KeyRow>(db, 'SELECT * FROM v1_enrol_keys WHERE account_id = ? AND idempotency_key = ?')
  const saveKey = query(
    db,
    `INSERT INTO v1_enrol_keys (account_id, idempotency_key, body_hash, generation, created_at) VALUES (?, ?, ?, ?, ?)`,
  )
  const asked = [expectedGeneration, idempotencyKey]
  // The hash ties the key to its request. Mirel's covers `[null, key]` and Kol's `["kol", null,
  // key]`, so a key used for one app conflicts when it is used for the other. Changing either form
  // would turn repeats of requests that are already stored into conflicts.
  const bodyHash = sha256Hex(JSON.stringify(app === 'mirel' ? asked : [app, ...asked]))

  // The checks and both writes share one transaction, so nothing can change between the decision
  // and the enrolment, and a key is stored only together with the enrolment it stands for.
  const generation = immediate(db, () => {
    // Comes before the lookup of the key, so even a repeated request is refused while the account
    // is being deleted.
    if (accounts.isDeleting(accountId)) throw new AuthorityError('account_deleting')
    const earlier = findKey.get(accountId, idempotencyKey)
    if (earlier && earlier.body_hash !== bodyHash) throw new AuthorityError('idempotency_conflict')
    // Returns before the membership is read, because a repeat has to get its first answer whatever
    // has happened since.
    if (earlier) return earlier.generation

    const current = store.appMembership(accountId, app)
    if (current?.state === 'suspended') throw new AuthorityError('deletion_pending')
    // Without a membership only `null` fits. After generation 1 was deleted only 1 fits, and the
    // new enrolment becomes generation 2; `null` then comes from a page that doesn't know of the
    // deletion. An active membership skips this check.
    if (current?.state !== 'active' && expectedGeneration !== (current?.generation ?? null)) {
      throw new AuthorityError('generation_mismatch')
    }
    const enrolled = store.enrolApp(accountId, app, accounts.now())
    saveKey.run(accountId, idempotencyKey, bodyHash, enrolled.generation, accounts.now())
    return enrolled.generation
  })
  return siteJson(200, { version: 1, accountId, app, generation, state: 'active' })
}

function enrolmentOf(body: PlainObject): { expectedGeneration: number | null; idempotencyKey: string } {
  const message = 'an expected generation and an idempotency key are needed'
  const { expectedGeneration, idempotencyKey } = exactObject(
    body,
    ['version', 'expectedGeneration', 'idempotencyKey'],
    message,
  )
  // `null` says that the page knows of no earlier membership. Generations start at 1, so 0 is
  // refused, as is the text `'1'`.
  const isGeneration = expectedGeneration === null || isPositiveSafeInteger(expectedGeneration)
  if (!isUuid(idempotencyKey) || !isGeneration) throw new ValidationError(message)
  return { expectedGeneration, idempotencyKey }
}
