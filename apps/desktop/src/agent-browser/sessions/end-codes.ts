/** Why a session has ended. The agent hears it on its next call. */
export const END_CODES = [
  'GRANT_EXPIRED',
  'GRANT_REVOKED',
  'LIMIT_REACHED',
  'PASSPORT_NEVER',
  'STOPPED_ALL',
  'LOCKED',
  'SESSION_CLOSED',
  'IDLE_TIMEOUT',
  'OWNER_ENDED',
  'OWNER_DECLINED',
  'SIGNED_OUT',
] as const

export type EndCode = (typeof END_CODES)[number]

export function endCodeOr(code: string, otherwise: EndCode): EndCode {
  return END_CODES.find((known) => known === code) ?? otherwise
}
