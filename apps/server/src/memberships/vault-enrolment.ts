import type { Database } from '../database/open-database.ts'
import { query } from '../database/query.ts'
import { UNLESS_ENROLLED } from '../database/schema/vault-enrolment.ts'
import { immediate } from '../database/transaction.ts'
import { VAULT_OWNERS_SQL } from '../records/vault-owners.ts'

const ENROL_WHO_HAS_A_VAULT = `
  INSERT INTO account_app_memberships (account_id, app, generation, state, updated_at)
  SELECT user_id, 'tavra', 1, 'active', ? FROM (${VAULT_OWNERS_SQL})
  WHERE true ${UNLESS_ENROLLED}`

/**
 * Makes every account with keys or a vault a member of this product, and from now on every account that gets some.
 * Nothing else enrols accounts in this product, and a deletion across applications deletes only the data of members.
 */
export function enrolVaultOwners(db: Database, now: number) {
  immediate(db, () => {
    db.exec('INSERT INTO vault_enrolment VALUES (1) ON CONFLICT DO NOTHING')
    query(db, ENROL_WHO_HAS_A_VAULT).run(now)
  })
}
