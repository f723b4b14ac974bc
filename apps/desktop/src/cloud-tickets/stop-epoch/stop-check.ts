import { refuse } from '../../gateway/gateway-error.ts'
import { unlessAborted } from '../../lib/unless-aborted.ts'
import type { StopEpochReader } from '../ticket-admission.ts'

const TIMEOUT_MS = 3000

/** Asks the vault server how often the owner has stopped all agents. Without an answer, nobody may call. */
export async function readStopEpoch(epoch: StopEpochReader): Promise<number> {
  try {
    return await unlessAborted(AbortSignal.timeout(TIMEOUT_MS), epoch.fresh())
  } catch {
    refuse(503, 'stop_epoch_unavailable')
  }
}

/** Refuses when the owner has stopped all agents since a ticket was issued. */
export async function assertNotStopped(ticket: { epoch: number }, epoch: StopEpochReader) {
  if ((await readStopEpoch(epoch)) !== ticket.epoch) refuse(423, 'stopped')
}
