import { createHash } from 'node:crypto'

/** Returns the name of the pipe that the host of Agent Shield serves for the owner of this Windows account. */
export function shieldPipeName(ownerSid: string): string {
  if (!/^S-1-5-21-[0-9-]+$/.test(ownerSid)) throw new Error('Owner account SID is required')
  return `OrvaneTavra.Agent.Codex.${createHash('sha256').update(ownerSid).digest('hex').slice(0, 16)}`
}
