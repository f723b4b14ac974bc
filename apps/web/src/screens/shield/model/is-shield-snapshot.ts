/**
 * What the desktop app has answered, checked field by field: one bad row refuses all of it. Fields that aren't named here
 * stay as they are.
 */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'

/**
 * Answers yes or no and never changes the value, so small checks can be nested into larger ones.
 */
type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
const isBoolean: Check = (value) => typeof value === 'boolean'
/**
 * Refuses NaN, the infinities and numbers written as text, such as '1'.
 */
const isNumber: Check = Number.isFinite
/**
 * Date.parse gives NaN for '' and for 'soon', so neither passes.
 */
const isTime: Check = (value) => typeof value === 'string' && Number.isFinite(Date.parse(value))

/**
 * Compares without conversion, so the cast is only for the types: a value that is no string
 * matches no word.
 */
const oneOf =
  (...words: string[]): Check =>
  (value) =>
    words.includes(value as string)
/**
 * Lets undefined through but not null. A status with locked: null is therefore refused.
 */
const ifPresent =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value)
/**
 * Lets null and undefined through, as for a ticket without an end.
 */
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || ifPresent(check)(value)
/**
 * An empty list passes, and a single bad entry refuses the whole list.
 */
const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check)
/**
 * For objects whose keys aren't known beforehand, such as rules by provider. Only the values are
 * checked.
 */
const valuesAre =
  (check: Check): Check =>
  (value) =>
    isPlainObject(value) && Object.values(value).every(check)
/**
 * Lists the fields once, when the check is made. A missing field reaches its check as undefined,
 * so it passes only under ifPresent or orNull.
 */
const record = (fields: Record<string, Check>): Check => {
  const checks = Object.entries(fields)
  return (value) => isPlainObject(value) && checks.every(([name, check]) => check(value[name]))
}

/**
 * Only `on` is required, so { on: false } is a full answer.
 */
const isStatus = record({
  on: isBoolean,
  problem: ifPresent(isText),
  locked: ifPresent(isBoolean),
  accessOn: ifPresent(isBoolean),
  accessKeepOff: ifPresent(oneOf('manual', 'hour', 'morning')),
  refusedSinceOff: ifPresent(isNumber),
})

const isCap = record({ kind: oneOf('usd', 'requests'), amount: isNumber })

const isWarning = record({ kind: oneOf('env', 'file'), provider: ifPresent(isText), name: isText })

/**
 * Without a cap or with an unknown rule, a ticket fails, and through listOf the whole snapshot
 * fails with it.
 */
const isTicket = record({
  id: isText,
  app: isText,
  rules: valuesAre(oneOf('allowed', 'ask', 'never')),
  dailyCap: isCap,
  spentToday: isNumber,
  history: ifPresent(listOf(isNumber)),
  expiresAt: orNull(isTime),
  revokedAt: orNull(isTime),
  ticketNo: ifPresent(isText),
  warnings: ifPresent(listOf(isWarning)),
})

/**
 * The cost may be null where it isn't known, but the time must always parse.
 */
const isCall = record({
  time: isTime,
  app: isText,
  provider: isText,
  result: isText,
  model: orNull(isText),
  costUsd: orNull(isNumber),
})

/**
 * Unlike a ticket, a request must have an end: null is refused for expiresAt.
 */
const isRequest = record({
  id: isText,
  app: isText,
  kind: oneOf('ask', 'limit'),
  provider: ifPresent(isText),
  model: orNull(isText),
  expiresAt: isTime,
  spentToday: isNumber,
  dailyCap: isCap,
})

/**
 * Expects the lists and records already filled in by the caller, as null fails for all fields but
 * status.
 */
export const isShieldSnapshot = record({
  status: orNull(isStatus),
  apps: listOf(isTicket),
  activity: listOf(isCall),
  pending: listOf(isRequest),
  providerKeys: valuesAre((item) => item === null || isText(item)),
  detected: valuesAre(oneOf('found', 'missing')),
})
