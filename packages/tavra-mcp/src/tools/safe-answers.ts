/**
 * How records become answers to agents: only what the schemas name is passed on, so no secret and nothing of the owner's
 * leaves with them.
 */

import { isPlainObject } from '@orvane-tavra/agent-broker'
import { z } from 'zod'
import { withoutAbsent } from '../without-absent.ts'
import { UseOutput } from './tool-results.ts'

/** Returns null where a record doesn't fit the schema. Clients would refuse an answer with such a record as a whole. */
export function shownAs<Schema extends z.ZodObject>(schema: Schema, record: object): z.infer<Schema> | null {
  return schema.safeParse(namedMembers(schema, record)).data ?? null
}

/** Returns the members that the schema names. One that the record doesn't have is null. */
export function namedMembers(schema: z.ZodObject, record: object): object {
  return Object.fromEntries(Object.keys(schema.shape).map((name) => [name, Reflect.get(record, name) ?? null]))
}

const filledText = (maxLength: number) => z.string().min(1).max(maxLength)
/** A text that is empty or too long is left out. */
const textOrNone = (maxLength: number) => filledText(maxLength).optional().catch(undefined)

export const SafeProfile = z
  .object({ id: filledText(200), name: textOrNone(200), email: textOrNone(320), nickname: textOrNone(200) })
  .transform(withoutAbsent)

const kindOfUse = UseOutput.shape.kind.catch('unknown')
const serviceName = textOrNone(200)
const statusWord = z
  .string()
  .regex(/^[a-z_]{1,32}$/)
  .optional()
  .catch(undefined)

export function safeUseOutput(output: unknown): UseOutput {
  if (!isPlainObject(output)) return { used: true, kind: 'unknown' }
  const { used, origin, service, status } = output
  const kind = kindOfUse.parse(output.kind)
  return withoutAbsent({
    used: used !== false,
    kind,
    origin: kind === 'login' && typeof origin === 'string' ? URL.parse(origin)?.origin : undefined,
    service: kind === 'api_secret' ? serviceName.parse(service) : undefined,
    status: statusWord.parse(status),
  })
}
