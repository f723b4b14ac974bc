import type { Answer } from '../../http/answers.ts'
import { siteJson } from '../common/site-answers.ts'

/** A document that is the same for everybody, and for as long as the server runs. */
export function publicDocument(value: unknown): Answer {
  return siteJson(200, value, { 'cache-control': 'public, max-age=300' })
}
