/** The routes of passports. Without accounts there are no installs, and so no passports. */
import type { SavedPassport } from '@orvane-tavra/web-core/records'
import { type Answer, json } from '../../../http/answers.ts'
import { type ApiRoute, type CallerRequest, sessionOf } from '../../../http/api-request.ts'
import { readJson } from '../../../http/bodies.ts'
import { USER_ONLY } from '../../../http/callers.ts'
import { inTurns } from '../../../http/in-turns.ts'
import { jsonInPieces, largeJson } from '../../../http/json-in-pieces.ts'
import { route } from '../../../http/routes.ts'
import { NotFoundError } from '../../../lib/refusals.ts'
import type { Steps } from '../../../lib/steps.ts'
import type { AgentPassports } from './agent-passports.ts'
import { MAX_PASSPORT_ROWS } from './saving/passport-request.ts'

interface PassportServices {
  /** Null with the development token. */
  passports: AgentPassports | null
}

type PassportRequest = CallerRequest & PassportServices

const MAX_BYTES = 2_000_000
/** Each row brings five. The others let a client that sends too many rows learn so. */
const MAX_VALUES = 6 * MAX_PASSPORT_ROWS

// biome-ignore format: a table reads by its columns
export const passportRoutes: readonly ApiRoute<PassportServices>[] = [
  route('GET',  '/api/agent/v1/passports/:id', USER_ONLY, listVersions),
  route('POST', '/api/agent/v1/passports/:id', USER_ONLY, savePassport),
]

function listVersions({ principal, passports }: PassportRequest, agentUid: string) {
  if (!passports) return json(200, { version: 1, records: [] })
  return jsonInPieces(passports.listText(principal.userId, agentUid))
}

async function savePassport(asked: PassportRequest, agentUid: string) {
  const { request, passports } = asked
  if (!passports) throw new NotFoundError()
  const body = await readJson(request, MAX_BYTES, MAX_VALUES)
  return inTurns(request, answerSaved(passports.saveInSteps(sessionOf(asked), agentUid, body)))
}

function* answerSaved(saving: Steps<SavedPassport>): Steps<Answer> {
  const record = yield* saving
  return yield* largeJson(record.unchanged ? 200 : 201, { version: 1, record })
}
