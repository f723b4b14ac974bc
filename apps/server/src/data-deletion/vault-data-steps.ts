import { deleteLimits } from '../agents/access/delete-access.ts'
import { deleteMachines } from '../agents/machines/delete-machines.ts'
import { deleteApprovals } from '../agents/uses/delete-uses.ts'
import type { Database } from '../database/open-database.ts'
import { deleteHostedUses } from '../hosted-mcp/delete-connections.ts'
import { deleteRecords } from '../records/delete-records.ts'
import { deleteRelayRoutes } from '../relay/relay-routes.ts'

/**
 * What each room deletes with an account's vault, be it with the whole account or without it. What agents may use there,
 * and what they have used, means nothing without the vault. A step that returns true has deleted a part of the vault, or
 * access to it. What agents have left there goes by `long-logs.ts`.
 */
export const vaultDataSteps: readonly ((db: Database, accountId: string) => unknown)[] = [
  deleteRecords,
  deleteLimits,
  deleteMachines,
  deleteApprovals,
  deleteHostedUses,
  deleteRelayRoutes,
]
