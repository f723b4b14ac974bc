import type { PassportRow, PassportVersion, SavedPassport } from '@orvane-tavra/web-core/records'
import { type AgentCalls, refusalOf } from '../../../lib/agent-calls.ts'

type PassportCalls = Pick<AgentCalls, 'saveAgentPassport' | 'listAgentPassportVersions'>

export type SaveAnswer =
  | { saved: SavedPassport }
  /** Nothing was saved. The versions are those of now, or null when they couldn't be read. */
  | { saved: null; versions: PassportVersion[] | null }

/** Saves the rows in place of `latest`, the version that the owner has changed. */
export async function savePassport(
  calls: PassportCalls,
  agentUid: string,
  rows: readonly PassportRow[],
  latest?: PassportVersion,
): Promise<SaveAnswer> {
  try {
    return { saved: (await calls.saveAgentPassport(agentUid, rows, latest)).record }
  } catch (error) {
    if (refusalOf(error).code !== 'passport_conflict') throw error
    return { saved: null, versions: await calls.listAgentPassportVersions(agentUid).catch(() => null) }
  }
}
