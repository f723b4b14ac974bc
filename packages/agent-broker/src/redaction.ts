/**
 * Keeps secrets out of what is stored, signed or handed to an agent.
 *
 * Three things become "[REDACTED]": the given secrets in every form that `encoded-forms.ts` knows, whatever looks like
 * an agent's credential, and the value of every member whose name speaks of a secret. What is scanned is never decoded.
 */
import { allVariants, jsonEscape, secretVariants } from './encoded-forms.ts'

export { MAX_ENCODING_DEPTH, secretVariants } from './encoded-forms.ts'

const MARKER = '[REDACTED]'

const FORBIDDEN_KEY = /password|passphrase|secret|token|authorization|cookie|credential|totp|privatekey|private_key/i
/** Shorter than a whole credential, so that a truncated copy is found as well. */
const AGENT_CREDENTIAL = /ota_[a-z2-7]{8,}_[A-Za-z0-9_-]{8,}/g

/** Returns a copy of a JSON value without secrets. Names of members stay as they are. */
export function redactForPersistence<Value>(value: Value, secrets: readonly unknown[] = []): Value {
  return redacted(value, allVariants(secrets)) as Value
}

function redacted(value: unknown, variants: readonly string[]): unknown {
  if (typeof value === 'string') return redactString(value, variants)
  if (Array.isArray(value)) return value.map((inner) => redacted(inner, variants))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [name, FORBIDDEN_KEY.test(name) ? MARKER : redacted(inner, variants)]),
  )
}

function redactString(text: string, variants: readonly string[]): string {
  let result = text.replace(AGENT_CREDENTIAL, MARKER)
  // The longest first, so that a form isn't split by a shorter one that it holds.
  for (const variant of variants) {
    if (result.includes(variant)) result = result.replaceAll(variant, MARKER)
  }
  return result
}

/** Returns the texts that stand under names that speak of a secret. */
export function secretValues(material: unknown): string[] {
  return secretsUnder('', material)
}

function secretsUnder(name: string, material: unknown): string[] {
  if (typeof material === 'string') return material !== '' && FORBIDDEN_KEY.test(name) ? [material] : []
  if (typeof material !== 'object' || material === null) return []
  // The elements of a list take the name of the list.
  if (Array.isArray(material)) return material.flatMap((inner) => secretsUnder(name, inner))
  return Object.entries(material).flatMap(([innerName, inner]) => secretsUnder(innerName, inner))
}

/** Whether the value, written as JSON, holds one of the secrets or an agent's credential, also in the name of a member. */
export function serializedContainsAnySecret(value: unknown, secrets: readonly unknown[]): boolean {
  const text = JSON.stringify(value) ?? ''
  if (text.search(AGENT_CREDENTIAL) !== -1) return true
  return secrets.some((secret) =>
    secretVariants(secret).some((variant) => text.includes(variant) || text.includes(jsonEscape(variant))),
  )
}
