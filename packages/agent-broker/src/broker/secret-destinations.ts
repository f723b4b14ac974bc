/** Where the secret of a USE goes: only to the place that its item belongs to. */
import { destinationMatchesMaterial, destinationOrigin, isDestination } from '../destinations.ts'
import type { ExecutionTarget } from '../grant-attempts.ts'
import type { Destination } from '../records.ts'
import type { CredentialRuntime, ResolverOptions, SecretDescription, SecretMaterial, SecretResolver } from './parts.ts'

interface AttemptedUse extends ResolverOptions {
  target: ExecutionTarget
  purpose: string
}

/** Returns where the secret will go, as far as that can be known before the item is opened. */
export async function foreseenDestination(
  { context, grant, target, purpose }: AttemptedUse,
  runtime: CredentialRuntime,
  secretResolver: SecretResolver,
): Promise<Destination | null> {
  if (runtime.preflight) {
    const reported = checkedDestination(await runtime.preflight({ context, target, purpose }))
    if (!reported) throw new Error('the runtime did not report a valid destination')
    return reported
  }
  const description = await secretResolver.describe?.(target, { context, grant })
  return description ? itemDestination(description) : null
}

/** Returns where the secret may go now, or throws. The item may have changed since its destination was approved. */
export function releaseDestination(foreseen: Destination | null, material: SecretMaterial): Destination {
  const destination = foreseen ?? itemDestination(material)
  if (!destination || !destinationMatchesMaterial(destination, material)) {
    throw new Error('the destination does not match this item')
  }
  return destination
}

/** Returns the place that an item belongs to, or null when it has none that a secret may be sent to. */
function itemDestination(item: SecretDescription | SecretMaterial): Destination | null {
  if (item.kind === 'login') return checkedDestination({ type: 'origin', value: destinationOrigin(item.origin) })
  if (item.kind !== 'api_secret') return null
  const destination = checkedDestination({ type: 'host', value: URL.parse(item.endpoint)?.hostname })
  // The endpoint may have a host and still be no web address.
  return destinationMatchesMaterial(destination, item) ? destination : null
}

/** Returns a copy that nobody can change any more, or null when it is no destination. */
function checkedDestination(reported: unknown): Destination | null {
  return isDestination(reported) ? Object.freeze({ type: reported.type, value: reported.value }) : null
}
