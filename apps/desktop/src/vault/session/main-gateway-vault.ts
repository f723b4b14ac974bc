/**
 * The owner's vault in the desktop's main process.
 *
 * It has nothing to do with the vault that the window shows: it signs in by itself, and holds the only keys of the main
 * process. It lends one secret at a time, for one callback. Each use reads the owner's records anew, and opens nothing
 * before the watermark has accepted them.
 *
 * A lock wins over everything. It begins a new generation: whatever waits fails at once, and a use that was prepared before
 * is refused for good, even when the same person signs in again. Callers never learn what has gone wrong, but for an item
 * that can't be lent.
 */
import type { AccountClient, IssuedSession } from '@orvane-tavra/web-core/accounts'
import type { OrvaneTavraApi, SyncState } from '@orvane-tavra/web-core/api'
import type { SyncAnswer } from '@orvane-tavra/web-core/records'
import type { ItemPayload, unlockVault, VaultSession } from '@orvane-tavra/web-core/vault'
import {
  type ApiSecret,
  ItemUnavailableError,
  type ItemUse,
  type KeyUse,
  type Login,
  type LoginUse,
  type ProviderItem,
} from '../../lending/lending-vault.ts'
import { giveWay } from '../../lib/give-way.ts'
import { isVaultId } from '../../lib/plain-records.ts'
import { unlessAborted } from '../../lib/unless-aborted.ts'
import type { ItemKeys } from '../freshness/item-key-rows.ts'
import { blankSecrets } from '../items/item-operation.ts'
import type { OwnerView } from '../owner-view.ts'
import { refuseUnless } from '../refuse-unless.ts'
import { apiSecretIn, assertLent, describeItem, loginIn } from './lent-secrets.ts'
import { createLogouts } from './logouts.ts'
import { type SealUnderNewestKeys, sealUnderNewestKeysOf } from './newest-keys.ts'
import { isKdfWithinBounds, newestRecords } from './newest-records.ts'
import { derivePasswordKeyElsewhere } from './password-work.ts'
import { createRecordSteps } from './record-steps.ts'

const CHALLENGE_MS = 120_000
/** A longer timer would fire at once. A sign-in that lasts longer ends after these 24.9 days. */
const MAX_TIMER_MS = 2 ** 31 - 1

/**
 * Answers true when that connection may use that item now. It is asked before the records are read, and again with the
 * revision of the item found there.
 */
type Authorise<Use> = (use: Use & { recordRevision?: number }) => unknown

export interface VaultDependencies {
  accounts: Pick<AccountClient, 'login' | 'finishTwoFactor' | 'logout'>
  makeApi: (signedIn: IssuedSession) => OrvaneTavraApi
  unlockVault: typeof unlockVault
  /**
   * Answers true once the watermark has accepted the feed and stored what it has seen there. It also stores the keys that items
   * have had, and adds those that it had stored before.
   */
  validateSnapshot: (ownerId: string, feed: SyncAnswer, itemKeys?: ItemKeys) => Promise<boolean>
  authorizeUse: Authorise<KeyUse>
  /** Without it, no login is lent. */
  authorizeLogin?: Authorise<LoginUse>
  /** Called by each lock that has ended something. */
  onLock?: () => void
  clock?: () => number
}

interface Owner {
  id: string
  session: VaultSession
  api: OrvaneTavraApi
  sessionToken: string
  expiresAtMs: number
  records: ReturnType<typeof createRecordSteps<SyncState>>
}

/** A sign-in that waits for the code of two-step sign-in. */
interface Challenge {
  token: string
  password: string
  expiresAtMs: number
  isInFlight: boolean
}

export function createMainGatewayVault({
  accounts,
  makeApi,
  unlockVault,
  validateSnapshot,
  authorizeUse,
  authorizeLogin = () => false,
  onLock = () => {},
  clock = Date.now,
}: VaultDependencies) {
  const needed = [makeApi, unlockVault, validateSnapshot, authorizeUse]
  if (!accounts || !needed.every((part) => typeof part === 'function')) {
    throw new TypeError('Trusted owner dependencies required')
  }

  const logouts = createLogouts(accounts)
  let generation = 0
  /** Aborted when the generation ends. */
  let ending = new AbortController()
  let owner: Owner | null = null
  let challenge: Challenge | null = null
  /** Locks when the sign-in or the challenge expires. There is never more than one of them. */
  let expiryTimer: NodeJS.Timeout | undefined

  function context() {
    return owner && { ownerId: owner.id, generation }
  }

  function isUnlocked(): boolean {
    return owner !== null && owner.expiresAtMs > clock()
  }

  function lock(): void {
    const ended = { ending, owner, hasChallenge: challenge !== null }
    generation++
    ending = new AbortController()
    clearTimeout(expiryTimer)
    dropChallenge()
    owner = null
    ended.ending.abort()
    ignoringFailure(() => ended.owner?.session.lock())
    if (ended.owner || ended.hasChallenge) ignoringFailure(onLock)
    if (ended.owner) logouts.begin(ended.owner.sessionToken)
  }

  function lockAt(timeMs: number) {
    clearTimeout(expiryTimer)
    expiryTimer = setTimeout(lock, Math.min(Math.max(timeMs - clock(), 1), MAX_TIMER_MS))
    expiryTimer.unref()
  }

  function dropChallenge() {
    if (challenge) Object.assign(challenge, { token: '', password: '' })
    challenge = null
  }

  // Signing in

  /** Ends the earlier sign-in, even when this one is refused. */
  function signIn(credentials: { email: string; password: string }) {
    lock()
    const { signal } = ending
    return refusing(async () => {
      const { email, password } = credentials
      assertText(email, 320)
      assertText(password, 4096)
      return orRelease(accounts.login({ email, password }), endServerSession, async (login) => {
        const answer = await unlessAborted(signal, login)
        if (!('twoFactorRequired' in answer)) return open(answer, password, signal)
        assertText(answer.challengeToken)
        signal.throwIfAborted()
        const expiresAtMs = clock() + CHALLENGE_MS
        challenge = { token: answer.challengeToken, password, expiresAtMs, isInFlight: false }
        lockAt(expiresAtMs)
        return { status: 'second_factor_required' as const }
      })
    })
  }

  /** One wrong code ends the sign-in. */
  function completeSecondFactor(code: string) {
    return refusing(async () => {
      const asked = challenge
      refuseUnless(asked && !asked.isInFlight)
      if (asked.expiresAtMs <= clock()) lock()
      refuseUnless(challenge === asked)
      assertText(code, 100)
      asked.isInFlight = true
      const { signal } = ending
      try {
        const login = accounts.finishTwoFactor(asked.token, code)
        return await orRelease(login, endServerSession, async () =>
          open(await unlessAborted(signal, login), asked.password, signal, asked.expiresAtMs),
        )
      } finally {
        if (challenge === asked) {
          clearTimeout(expiryTimer)
          dropChallenge()
        }
      }
    })
  }

  function endServerSession(answer: object) {
    if ('sessionToken' in answer) logouts.begin(answer.sessionToken)
  }

  /** Opens the vault with a new session of the server's, unless a lock or the deadline comes first. */
  async function open(signedIn: IssuedSession, password: string, signal: AbortSignal, deadlineMs = Infinity) {
    const { accountId: id, sessionToken } = signedIn
    assertText(id)
    assertText(sessionToken)
    const expiresAtMs = new Date(signedIn.expiresAt).getTime()
    function assertTimely() {
      signal.throwIfAborted()
      refuseUnless(Math.min(expiresAtMs, deadlineMs) > clock())
    }
    assertTimely()

    const api = makeApi(signedIn)
    api.onUnauthorised = () => {
      if (!signal.aborted) lock()
    }
    const itemKeys: ItemKeys = new Map()
    const { feed, newest, vaultRecords } = await readFeed(id, api, signal, itemKeys)
    assertTimely()
    const { keyBundle } = newest
    refuseUnless(keyBundle && isKdfWithinBounds(keyBundle.kdf))

    const keys = { adapter: 'js', derivePasswordKey: derivePasswordKeyElsewhere } as const
    const opening = unlockVault(password, keyBundle, vaultRecords, keys)
    return orRelease(
      opening,
      (session) => session.lock(),
      async () => {
        const session = await unlessAborted(signal, opening)
        assertTimely()
        refuseUnless(session.userId === id)
        const sealUnderNewestKeys = sealUnderNewestKeysOf(session, itemKeys)
        const isNew = await unlessAborted(signal, sealUnderNewestKeys(newest))
        if (isNew) await accept(id, feed, signal, itemKeys)
        assertTimely()
        const keys = { itemKeys, sealUnderNewestKeys }
        const records = createRecordSteps(signal, () => readLatest({ id, api, session }, signal, keys))
        owner = { id, session, api, sessionToken, expiresAtMs, records }
        dropChallenge()
        lockAt(expiresAtMs)
        logouts.endLeftSessions()
        return { status: 'unlocked' as const }
      },
    )
  }

  // The owner's records

  /**
   * Reads the newest records, and all that the vaults have ever had: older items may be under older keys. Between its parts
   * others get their turn, since a long feed takes a while to go through.
   */
  async function readFeed(ownerId: string, api: OrvaneTavraApi, signal: AbortSignal, itemKeys?: ItemKeys) {
    const feed = await unlessAborted(signal, api.sync(0, { newestItems: true }))
    await unlessAborted(signal, giveWay())
    await accept(ownerId, feed, signal, itemKeys)
    await unlessAborted(signal, giveWay())
    const newest = newestRecords(feed.changes, ownerId)
    const vaultRecords = feed.changes.flatMap((change) => (change.entityType === 'vault' ? change.record : []))
    return { feed, newest, vaultRecords }
  }

  async function accept(ownerId: string, feed: SyncAnswer, signal: AbortSignal, itemKeys?: ItemKeys) {
    // After a lock, a newer feed may have been accepted.
    signal.throwIfAborted()
    refuseUnless((await unlessAborted(signal, validateSnapshot(ownerId, feed, itemKeys))) === true)
  }

  async function readLatest(
    { id, api, session }: Pick<Owner, 'id' | 'api' | 'session'>,
    signal: AbortSignal,
    { itemKeys, sealUnderNewestKeys }: { itemKeys: ItemKeys; sealUnderNewestKeys: SealUnderNewestKeys },
  ) {
    const { feed, newest, vaultRecords } = await readFeed(id, api, signal)
    // Another device may have given a vault a new key since the sign-in.
    await session.takeVaultRecords(vaultRecords)
    if (await sealUnderNewestKeys(newest)) await accept(id, feed, signal, itemKeys)
    return newest
  }

  // Lending

  function isCurrent({ ownerId, sessionGeneration, signal }: Omit<ItemUse, 'itemId'>): boolean {
    return isUnlocked() && owner!.id === ownerId && generation === sessionGeneration && !signal?.aborted
  }

  /** Opens an item as it is now, and takes from it what is lent. */
  async function openItem<Use extends ItemUse, Lent>(
    use: Use,
    authorise: Authorise<Use>,
    take: (item: ItemPayload) => Lent,
  ) {
    refuseUnless(isCurrent(use))
    assertLent(isVaultId(use.itemId))
    const { session, records } = owner!
    const signal = use.signal ? AbortSignal.any([ending.signal, use.signal]) : ending.signal
    async function assertAuthorised(asked: Use & { recordRevision?: number }) {
      refuseUnless((await unlessAborted(signal, authorise(asked))) === true && isCurrent(use))
    }

    await assertAuthorised({ ...use })
    const { items, vaults } = await unlessAborted(signal, records.readLatest())
    refuseUnless(isCurrent(use))
    const record = items.get(use.itemId)
    const vault = record && vaults.get(record.vaultId)
    assertLent(record && !record.deleted && vault && !vault.deleted)
    assertLent(isVaultId(vault.id) && session.hasVault(vault.id))

    const item = await session.decryptItem(record)
    try {
      await assertAuthorised({ ...use, recordRevision: record.revision })
      return { item, lent: take(item) }
    } catch (error) {
      blankSecrets(item)
      throw error
    }
  }

  /** Lends something of an item for one callback. An error of the callback reaches the caller unchanged. */
  async function lend<Use extends ItemUse, Lent extends object, Answer>(
    use: Use,
    authorise: Authorise<Use>,
    take: (item: ItemPayload) => Lent,
    callback: (lent: Lent) => Answer | Promise<Answer>,
  ): Promise<Answer> {
    const { item, lent } = await refusing(() => {
      refuseUnless(typeof callback === 'function')
      return openItem(use, authorise, take)
    })
    try {
      if (!isCurrent(use)) throw unavailable()
      return await callback(lent)
    } finally {
      blankSecrets(item)
      blankSecrets(lent)
    }
  }

  function withApiSecret<Answer>(use: KeyUse, callback: (key: ApiSecret) => Answer | Promise<Answer>) {
    return lend(use, authorizeUse, apiSecretIn, callback)
  }

  function withLogin<Answer>(use: LoginUse, callback: (login: Login) => Answer | Promise<Answer>) {
    return refusing(() => lend(use, authorizeLogin, (item) => loginIn(item, use), callback))
  }

  /** Nobody is asked for that, since it shows no secret and uses none. */
  function describeApiSecret(itemId: string): Promise<ProviderItem> {
    const use = { ownerId: owner?.id ?? '', sessionGeneration: generation, itemId }
    return lend(
      use,
      () => true,
      describeItem,
      (description) => description,
    )
  }

  /** Lends the unlocked vault itself. */
  function withOwner<Answer>(callback: (view: OwnerView) => Answer | Promise<Answer>): Promise<Answer> {
    return refusing(async () => {
      const lent = owner
      refuseUnless(lent && isUnlocked())
      const { id: ownerId, session, api, records } = lent
      const { signal } = ending
      const validateSession = () => owner === lent && isUnlocked()
      const readLatest = () => unlessAborted(signal, records.readLatest())
      const view = { session, api, ownerId, validateSession, readLatest, writeAlone: records.writeAlone }
      const answer = await unlessAborted(signal, callback(view))
      refuseUnless(validateSession())
      return answer
    })
  }

  return {
    context,
    isUnlocked,
    lock,
    signIn,
    completeSecondFactor,
    withOwner,
    describeApiSecret,
    withLogin,
    withApiSecret,
    /** Completes when the server has ended the sessions of all locks so far, or can't be reached. */
    loggedOut: logouts.done,
  }
}

/** Releases what a promise brings if `use` fails, also when it comes only after that. */
async function orRelease<Made, Answer>(
  made: Promise<Made>,
  release: (made: Made) => void,
  use: (made: Promise<Made>) => Promise<Answer>,
): Promise<Answer> {
  try {
    return await use(made)
  } catch (error) {
    made.then(release).catch(() => {})
    throw error
  }
}

function assertText(value: unknown, maxLength = Number.POSITIVE_INFINITY) {
  refuseUnless(typeof value === 'string' && value.length <= maxLength)
}

async function refusing<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof ItemUnavailableError ? error : unavailable()
  }
}

function unavailable() {
  return new Error('Vault operation unavailable.')
}

function ignoringFailure(step: () => unknown) {
  try {
    step()
  } catch {
    // A lock goes on whatever fails in it.
  }
}
