import { AgentUseError, type UseIntentCode } from '../../access/agent-use-error.ts'

/** The texts never say anything of the intent itself. */
// biome-ignore format: a table reads by its columns
const ANSWERS: Readonly<Record<UseIntentCode, readonly [status: number, message: string]>> = {
  intent_v2_disabled: [404, 'signed USE intents (v2) are not enabled'],
  malformed:          [400, 'the intent is malformed'],
  unsupported:        [400, 'the intent version, algorithm or header is not supported'],
  bad_signature:      [403, 'the intent signature is invalid'],
  wrong_key:          [403, "the intent was not signed with this agent's enrolled key"],
  wrong_audience:     [400, 'the intent is for another audience'],
  expired:            [400, 'the intent has expired'],
  not_yet_valid:      [400, 'the intent is not valid yet'],
  invalid_field:      [400, 'an intent field is invalid'],
}

/** The signed intent itself is refused, whatever it asks for. */
export class UseIntentError extends AgentUseError {
  override name = 'UseIntentError'
  constructor(code: UseIntentCode) {
    super(code, ...ANSWERS[code])
  }
}
