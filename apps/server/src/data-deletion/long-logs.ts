/**
 * Deletes what agents have left with an account: the log, receipts and uses, and what they were allowed. After some years,
 * there can be millions of rows, and deleting them all at once would hold everybody up for a minute.
 *
 * When a whole account is deleted, nobody can read any of it from then on. So a part goes with the account, and the rest
 * in small steps after it. Where the account stays, its owner could still read the rest, and add to it. There the log goes
 * in small steps before anything else, and whoever wants the deletion has to repeat it.
 */
import {
  deletePartOfAccess,
  deletePartOfBindings,
  deletePartOfPassports,
  deletePassports,
} from '../agents/access/delete-access.ts'
import { deleteEvidence, deletePartOfEvidence } from '../agents/evidence/delete-evidence.ts'
import { deletePartOfMachines } from '../agents/machines/delete-machines.ts'
import { deletePartOfApprovals, deletePartOfUses } from '../agents/uses/delete-uses.ts'
import type { Database } from '../database/open-database.ts'
import { immediate } from '../database/transaction.ts'
import { deleteNextRecords, keepDeleting } from '../records/delete-records.ts'
import { isAccountDeleted } from './deleted-accounts.ts'

/** The log is too long to be deleted at once. It is being deleted now: then the deletion can be repeated. */
export class LongLogError extends Error {
  override name = 'LongLogError'
}

/** Each deletes a part, and returns whether any may be left. While the account is there, its agents get no more rights. */
const parts = [
  deletePartOfPassports,
  deletePartOfEvidence,
  deletePartOfApprovals,
  deletePartOfMachines,
  deletePartOfAccess,
]

const deletePartOfLog = (db: Database, accountId: string) => parts.some((deletePart) => deletePart(db, accountId))

/** The accounts that stay, and whose log is being deleted. After a restart, the deletion is repeated anyway. */
const beingEmptied = new WeakMap<Database, Set<string>>()

/** Deletes the log of an account that stays, or throws when that takes longer. Needs the transaction of the deletion. */
export function deleteLog(db: Database, accountId: string) {
  if (deletePartOfLog(db, accountId)) {
    beingEmptied.set(db, (beingEmptied.get(db) ?? new Set()).add(accountId))
    throw new LongLogError()
  }
  deletePassports(db, accountId)
  deleteEvidence(db, accountId)
}

/** Deletes the log of an account that is deleted itself, or a part of it and the rest later. Needs an open transaction. */
export function deleteLogOfDeleted(db: Database, accountId: string) {
  if (deleteMoreOfDeleted(db, accountId)) keepDeleting(db, accountId)
}

/** Returns whether any may be left. */
function deleteMoreOfDeleted(db: Database, accountId: string): boolean {
  const isAnyLeft = [deletePartOfLog, deletePartOfUses, deletePartOfBindings].some((part) => part(db, accountId))
  if (isAnyLeft) return true
  deletePassports(db, accountId)
  deleteEvidence(db, accountId)
  return false
}

/** Deletes a further part of what deletions have left. Returns false when nothing is left. */
export function deleteNextLeftovers(db: Database): boolean {
  const logOf = (accountId: string) => isAccountDeleted(db, accountId) && deleteMoreOfDeleted(db, accountId)
  return deleteNextRecords(db, logOf) || emptyNextLog(db)
}

function emptyNextLog(db: Database): boolean {
  const accounts = beingEmptied.get(db) ?? new Set()
  const [accountId] = accounts
  if (accountId === undefined) return false
  if (!immediate(db, () => deletePartOfLog(db, accountId))) accounts.delete(accountId)
  return true
}
