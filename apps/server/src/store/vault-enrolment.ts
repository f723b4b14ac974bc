import type { Database } from '../database/open.ts'
import { query } from '../database/query.ts'
import { immediate } from '../database/transaction.ts'

/** A pending deletion stays pending: what is written meanwhile goes with it. */
const UNLESS_ENROLLED = `
  ON CONFLICT (account_id, app) DO UPDATE SET
    generation = generation + 1, state = 'active', operation_id = NULL, updated_at = excluded.updated_at
  WHERE state = 'deleted'`

const ENROL_THE_WRITER = `
  INSERT INTO account_app_memberships (account_id, app, generation, state, updated_at)
  VALUES (NEW.user_id, 'tavra', 1, 'active', CAST(unixepoch('subsec') * 1000 AS INTEGER)) ${UNLESS_ENROLLED};`

const ENROL_FROM_NOW_ON = `
  CREATE TRIGGER IF NOT EXISTS tavra_enrolment_key_bundle AFTER INSERT ON key_bundles BEGIN ${ENROL_THE_WRITER} END;
  CREATE TRIGGER IF NOT EXISTS tavra_enrolment_vault AFTER INSERT ON vaults BEGIN ${ENROL_THE_WRITER} END;`

const ENROL_WHO_HAS_A_VAULT = `
  INSERT INTO account_app_memberships (account_id, app, generation, state, updated_at)
  SELECT user_id, 'tavra', 1, 'active', ? FROM (SELECT user_id FROM key_bundles UNION SELECT user_id FROM vaults)
  WHERE true ${UNLESS_ENROLLED}`

/**
 * Makes everybody who keeps keys or a vault here a member of this product, now and from now on. Nobody enrols in it
 * otherwise, and a deletion across applications reaches only members.
 */
export function enrolVaultOwners(db: Database, now: number) {
  immediate(db, () => {
    db.exec(ENROL_FROM_NOW_ON)
    query(db, ENROL_WHO_HAS_A_VAULT).run(now)
  })
}
