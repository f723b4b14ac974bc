/** The four operations, carried out after their use was counted. */
import { editSecretValues } from '../approval-binding.ts'
import { destinationOrigin } from '../destinations.ts'
import type { TrustedExecutionContext } from '../execution-context.ts'
import type { ExecutionTarget } from '../grant-attempts.ts'
import type { AccessGrant, Destination, VaultOperation } from '../records.ts'
import { redactForPersistence, secretValues } from '../redaction.ts'
import type { CredentialRuntime, OperationResult, SecretMaterial, SecretResolver } from './parts.ts'
import { releaseDestination } from './secret-destinations.ts'

interface CountedOperation {
  grant: AccessGrant
  context: TrustedExecutionContext
  target: ExecutionTarget
  input: Record<string, unknown>
  /** Where the secret was said to go when the use was allowed. */
  destination: Destination | null
}

interface OperationParts {
  secretResolver: SecretResolver
  runtime: CredentialRuntime
  /** Gets every secret as soon as it is known, so that a failure can be told without it. */
  secrets: string[]
}

export interface OperationOutcome {
  /** Names in the receipt who carried it out. */
  adapterId: string
  /** What the agent gets. */
  output: unknown
}

type Operation = (operation: CountedOperation, parts: OperationParts) => Promise<OperationOutcome>

export const operations: Record<VaultOperation, Operation> = {
  /** The runtime gets the secret, the agent only learns that it was used. */
  async USE({ grant, context, target, destination: foreseen }, { secretResolver, runtime, secrets }) {
    const material = await secretResolver.resolve(target, { context, grant })
    secrets.push(...secretValues(material))
    const destination = releaseDestination(foreseen, material)
    const { purpose } = grant
    const result = await runtime.useCredential({ context, target, purpose, material, destination })
    return {
      adapterId: result?.adapterId ?? runtime.id ?? 'unknown',
      output: safeUseOutput(material, result?.output, secrets),
    }
  },

  async REVEAL({ grant, context, target }, { secretResolver, secrets }) {
    const material = await secretResolver.resolve(target, { context, grant })
    secrets.push(...secretValues(material))
    return { adapterId: 'vault-reveal', output: material }
  },

  async EDIT({ grant, context, target, input }, { secretResolver, secrets }) {
    secrets.push(...secretValues(input), ...editSecretValues(input))
    const result = await secretResolver.edit(target, input.patch, { context, grant })
    return resolverOutcome(result, { adapterId: 'vault-edit', output: { edited: true } }, secrets)
  },

  async SHARE({ grant, context, target, input }, { secretResolver, secrets }) {
    const result = await secretResolver.share(target, {
      // As texts, since that is how the owner has approved them.
      recipientUserId: String(input.recipientUserId ?? ''),
      expectedRecipientKeyId: String(input.expectedRecipientKeyId ?? ''),
      context,
      grant,
    })
    return resolverOutcome(result, { adapterId: 'vault-share', output: { shared: true } }, secrets)
  },
}

/** A resolver may also answer with the bare output, or with nothing. */
function resolverOutcome(result: OperationResult | null | undefined, usual: OperationOutcome, secrets: string[]) {
  return {
    adapterId: result?.adapterId ?? usual.adapterId,
    output: redactForPersistence(result?.output ?? result ?? usual.output, secrets),
  }
}

/**
 * Returns the little that an agent learns about a use. The runtime's own answer could hold the filled page, so only a word
 * of it is passed on.
 */
function safeUseOutput(material: SecretMaterial, output: unknown, secrets: readonly string[]) {
  const { used, status } = Object(output) as Record<string, unknown>
  return {
    used: used !== false,
    kind: material.kind,
    ...(material.kind === 'login' && { origin: destinationOrigin(material.origin) }),
    ...(material.kind === 'api_secret' && { service: redactForPersistence(material.service, secrets) }),
    ...(isStatusWord(status) && { status: redactForPersistence(status, secrets) }),
  }
}

function isStatusWord(status: unknown): status is string {
  return typeof status === 'string' && /^[a-z_]{1,32}$/.test(status)
}
