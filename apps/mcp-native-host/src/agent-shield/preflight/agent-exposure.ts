/** Reports how exposed the keys of local agents are that reach the vault without Agent Shield. */
import { isPlainObject } from '@orvane-tavra/agent-broker/field-checks'
import { MCP_CLIENT_ID } from '@orvane-tavra/local-agents/agent-ids'

interface Finding {
  id: string
  severity: 'high' | 'review' | 'medium'
  detail: string
  action: string
}

/**
 * Stands in every report, as does the next finding, because neither depends on what the
 * configuration holds. A report therefore has at least two findings, even when no agent is
 * configured.
 */
const NOT_ISOLATED: Finding = {
  id: 'SAME_OS_USER_NOT_ISOLATED',
  severity: 'high',
  detail:
    'Local bearer credentials may be readable by other agent processes running as the same OS user. Private file permissions do not prove process isolation.',
  action: 'Use per-use approvals for high-risk agents while stronger caller/process isolation is evaluated.',
}
const ORIGIN_UNVERIFIED: Finding = {
  id: 'INSTALLER_ORIGIN_UNVERIFIED',
  severity: 'review',
  detail: 'An adjacent downloaded checksum is not independent publisher authentication.',
  action: "Check the connector's distribution provenance outside the downloaded script before execution.",
}
/**
 * Joins the report only when at least one agent is counted as `inline_configuration`, and then
 * once, however many agents that is.
 */
const INLINE_BEARER: Finding = {
  id: 'INLINE_BEARER_CONFIG',
  severity: 'medium',
  detail: 'One or more agent bearer credentials reside directly in configuration rather than separate private files.',
  action:
    'Migrate legacy inline credentials to restricted private files; this alone does not isolate processes sharing one OS user.',
}

/** Takes the configuration of the native host. Nothing of its values reaches the report but the agents' ids. */
export function inspectNativeAgentExposure({ clients: given }: { clients: unknown }) {
  if (!isPlainObject(given)) throw new Error('Native agent configuration is required')
  // One bad entry fails the whole report, so no agent is left out silently. The id is tested
  // because it is the one value of the configuration that is copied into the report, and the error
  // doesn't quote it.
  const clients = Object.entries(given).map(([agentId, entry]) => {
    if (!MCP_CLIENT_ID.test(agentId) || !isPlainObject(entry)) throw new Error('Invalid native agent entry')
    // Only the setting is looked at: the file isn't opened, so `private_file` says nothing of
    // whether it exists or who may read it. An entry with both a file and a token counts as
    // `private_file`; one with an empty path, or with neither, counts as `inline_configuration`.
    const hasFile = typeof entry.authorizationFile === 'string' && entry.authorizationFile !== ''
    return Object.freeze({ agentId, credentialStorage: hasFile ? 'private_file' : 'inline_configuration' })
  })
  const isAnyInline = clients.some(({ credentialStorage }) => credentialStorage === 'inline_configuration')
  const findings = [NOT_ISOLATED, ORIGIN_UNVERIFIED, ...(isAnyInline ? [INLINE_BEARER] : [])]
  // `Object.freeze` reaches one level only, so each list and each entry is frozen on its own. The
  // findings are copied first, which leaves the constants above unfrozen and unshared with
  // callers.
  return Object.freeze({
    kind: 'native_agent_exposure',
    status: 'review_required',
    clients: Object.freeze(clients),
    findings: Object.freeze(findings.map((finding) => Object.freeze({ ...finding }))),
    checksNotPerformed: Object.freeze([
      'running_process_attestation',
      'installed_agent_permissions',
      'publisher_signature_verification',
      'live_grant_approval_mode',
    ]),
    limitations:
      'This local report is advisory, not evidence that a credential was disclosed or a runtime action was blocked.',
  })
}
