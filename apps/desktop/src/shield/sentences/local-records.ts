/** What the owner is told when a file can't be used in which Shield keeps what it knows. */
import type { RowsStore } from '@orvane-tavra/durable-rows'
import { friendly, hasSentence, refusal } from './shield-error.ts'

/** What is lost with each file. */
const LOST_WITH = {
  settings: 'you then choose your keys and connect your apps again',
  budget: 'what your AI apps have used today then counts as nothing',
  audit: "the list of your AI apps' calls is then empty",
  freshness: 'nothing else is lost',
  'cloud-install': 'nothing else is lost',
}

export type LocalRecord = keyof typeof LOST_WITH

/** No restart helps against a damaged file, and none is ever begun anew by itself. */
export function damagedRecord(name: LocalRecord) {
  return refusal(
    `Shield's local records aren't available. Restart Tavra. If that doesn't help, quit it and delete shield-${name}.json in its folder shield-gateway: ${LOST_WITH[name]}.`,
  )
}

/** Looks why a record can't be used. The file may be sound on a full disk, or where no file can be locked. */
export async function unusableRecord(name: LocalRecord, store: RowsStore) {
  const failure = await store((rows) => rows).catch((error) => error)
  return hasSentence(failure) ? friendly(failure) : damagedRecord(name)
}
