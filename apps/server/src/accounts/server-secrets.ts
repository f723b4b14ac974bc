/**
 * The two secrets of the server that people need to get in: the OPAQUE server setup, and the key under which the secrets of
 * two-step sign-in are sealed.
 *
 * Neither is in the database, but it shows whether a secret is the right one. It may come from an earlier release, which had
 * fewer tables.
 */
import { hasTable } from '../database/has-table.ts'
import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { AuthError } from '../http/auth-error.ts'
import { createKeyedDigest } from './keyed-digest.ts'
import { openSecret, readTwoStepKey, type SealedSecret } from './two-step/authenticator-secrets.ts'

const FIND_DIGEST = 'SELECT digest FROM account_server_setup'

/**
 * Accounts from before the digest was kept have no identifier until their password or Recovery Key is changed. Once there are
 * none of them, any account tells that is older than this start.
 */
const CAN_TELL = `
  SELECT 1 FROM accounts WHERE id = ?1 AND credentials_updated_at < ?2
    AND (opaque_identifier IS NULL OR NOT EXISTS (SELECT 1 FROM accounts WHERE opaque_identifier IS NULL))`

/** Whether people can sign in with this server setup. Null stands for none, which is enough while there are no accounts. */
export function isServerSetupOf(db: Database, serverSetup: string | null): boolean {
  if (!hasAccounts(db)) return true
  if (!serverSetup) return false
  // Before the digest was kept, nothing tells: what is stored of a password shows only with the password who made it.
  const known = knownDigest(db)
  return known === undefined || known === digestOf(serverSetup)
}

export type ServerSetupCheck = ReturnType<typeof createServerSetupCheck>

/**
 * Two servers may run on one database, each with its own setup, as long as nobody has signed up. The setup of the first
 * account is the one that people need from then on, and no password is registered with another.
 */
export function createServerSetupCheck(db: Database, serverSetup: string, startedAt: number) {
  const find = query<{ digest: string }>(db, FIND_DIGEST)
  const save = query(db, 'INSERT OR REPLACE INTO account_server_setup (id, digest) VALUES (1, ?)')
  const canTell = query(db, CAN_TELL)
  const digest = digestOf(serverSetup)

  /** To be called in the transaction that stores an account, before it is stored. */
  function beforeSignUp() {
    if (hasAccounts(db)) assertRight()
    else save.run(digest)
  }

  /** To be called before a password or a Recovery Key is registered: with this setup, it might never work again. */
  function assertRight() {
    const known = find.get()?.digest
    if (known !== undefined && known !== digest) throw wrongSecret()
  }

  /**
   * To be called with each account that has signed in.
   *
   * Where people have accounts from before the digest was kept, this may be another setup than theirs, and then it must
   * not keep the right one out. So it is remembered once one of them has signed in with it. Others can't tell: they may
   * have registered their password with the wrong one.
   */
  function noteProof(accountId: string) {
    if (!find.get() && canTell.get(accountId, startedAt)) save.run(digest)
  }

  return { beforeSignUp, assertRight, noteProof }
}

function hasAccounts(db: Database): boolean {
  return hasTable(db, 'accounts') && query(db, 'SELECT 1 FROM accounts LIMIT 1').get() !== undefined
}

function knownDigest(db: Database): string | undefined {
  if (!hasTable(db, 'account_server_setup')) return undefined
  return query<{ digest: string }>(db, FIND_DIGEST).get()?.digest
}

/** Whoever has the database learns nothing from the digest: the setup is far too long to be guessed. */
function digestOf(serverSetup: string): string {
  return createKeyedDigest(serverSetup)('server setup')
}

/** A new start says which secret it is, and where it has to be. */
function wrongSecret(): AuthError {
  console.error("This server's secrets aren't those of the vault: start it again.")
  return new AuthError('this server runs with a wrong secret, so nothing was changed', 500, 'wrong_server_secret')
}

/** Whether people who use two-step sign-in can do so with this key. Null stands for none, which is enough for all others. */
export function isTwoStepKeyOf(db: Database, base64: string | null): boolean {
  return !hasTable(db, 'account_two_step') || fitsTwoStep(db, readTwoStepKey(base64 ?? ''))
}

/** To be called before somebody's second step is turned on: with another key than others have, one of them would be kept out. */
export function assertTwoStepKey(db: Database, key: Buffer | null) {
  if (!fitsTwoStep(db, key)) throw wrongSecret()
}

function fitsTwoStep(db: Database, key: Buffer | null): boolean {
  const sealed = query<SealedSecret & { account_id: string }>(db, 'SELECT * FROM account_two_step WHERE enabled = 1')
  let isNeeded = false
  for (const secret of sealed.iterate()) {
    isNeeded = true
    // One is enough. Others may be damaged, or left from a time with another key.
    if (key && opens(key, secret)) return true
  }
  return !isNeeded
}

function opens(key: Buffer, secret: SealedSecret & { account_id: string }): boolean {
  try {
    openSecret(key, secret.account_id, secret).fill(0)
    return true
  } catch {
    return false
  }
}

/** Lets people who use two-step sign-in get in with their password alone, for when the key is lost for good. */
export function turnTwoStepOff(db: Database): number {
  return query(db, 'DELETE FROM account_two_step').run().changes
}
