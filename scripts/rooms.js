/**
 * The rooms of the project: which others each may use, and which tables of the database are its own.
 *
 * A file belongs to the room with the longest folder that holds it. A room whose name ends in `/*` holds only the files
 * directly in its folder, so that each folder beside them needs a row of its own. A room may use everything inside its
 * folder, also what is a room of its own, and else only rooms above it, so there are no circles. `npm test` holds the code
 * to these tables. Tests may use everything.
 *
 * @typedef {{ folder: string, imports: string[], tables: string[] }} Room
 */

// biome-ignore format: a table reads by its columns
const packages = [
  // room                           may use
  ['agent-broker',                  ''],
  ['passport-spec',                 ''],
  ['web-core',                      'agent-broker passport-spec'],
  ['web-core/src/records',          'agent-broker passport-spec'],
  ['web-core/src/accounts',         'web-core web-core/src/records'],
  ['web-core/src/sharing-workflow', 'web-core web-core/src/records'],
  ['tavra-mcp',                     'agent-broker web-core'],
  ['tavra-ui',                      'web-core'],
  ['tavra-machine',                 'agent-broker web-core web-core/src/records web-core/src/accounts web-core/src/sharing-workflow'],
  ['account-signin-kit',            ''],
  ['desktop-bridge',                ''],
  ['durable-rows',                  ''],
  ['tavra-agent',                   ''],
  ['local-agents',                  'agent-broker tavra-mcp'],
  ['local-agents/src/ids',          ''],
]

/** What client and server judge alike, and the types of the records. The server takes no other code of the client's. */
const SHARED = 'agent-broker web-core/src/records'
const TOOLS = `${SHARED} lib validate database http`
const AGENTS = 'agents/access agents/evidence agents/machines agents/uses'

// biome-ignore format: a table reads by its columns
const server = [
  // room                    may use, and the tables of the database that no other room's SQL names
  ['lib',                    'agent-broker'],
  ['validate',               SHARED],
  ['database',               'lib'],
  ['http',                   'web-core/src/records lib validate'],
  ['oauth',                  'agent-broker lib validate database'],
  ['accounts/state',         'database',
    'accounts'],
  ['records',                `${SHARED} lib database`,
    'account_storage deleted_vaults key_bundles vaults vault_items sync_changes sharing_identities vault_memberships vault_key_envelopes item_shares'],
  ['relay',                  `${TOOLS} accounts/state`,
    'relay_routes'],
  ['memberships',            'lib database records',
    'account_app_memberships vault_enrolment'],
  ['credential-challenges',  'web-core/src/records database',
    'tavra_credential_challenges_v2'],
  ['site-evidence',          TOOLS],
  ['token-issuer',           TOOLS,
    'privacy_pass_daily_counts'],
  ['agents/access',          `${TOOLS} accounts/state records passport-spec`,
    `vault_access_grants v1_agents v1_agent_credentials v1_agent_grant_bindings v1_agent_passport_versions
     v1_agent_passport_denies v1_agent_passport_grants tavra_agent_intent_keys tavra_use_intent_settings
     tavra_account_grant_limits tavra_account_grant_meter tavra_grant_daily_meter tavra_agent_cap_uses
     tavra_agent_cap_pauses`],
  ['agents/evidence',        `${TOOLS} agents/access`,
    'vault_agent_audit vault_agent_receipts vault_agent_receipt_heads vault_agent_receipt_chain'],
  ['agents/machines',        `${TOOLS} accounts/state records agents/access agents/evidence`,
    'v1_machines v1_machine_tokens v1_machine_grants v1_machine_uses'],
  ['agents/uses',            `${TOOLS} records relay agents/access agents/evidence agents/machines`,
    `vault_agent_approvals v1_agent_uses tavra_agent_cap_approvals tavra_grant_mission_meter tavra_use_intent_replay
     v1_agent_use_proof_exports`],
  ['hosted-mcp',             `${TOOLS} oauth accounts/state ${AGENTS} tavra-mcp local-agents/src/ids`,
    `remote_mcp_clients remote_mcp_allowed_clients remote_mcp_codes remote_mcp_tokens remote_mcp_operations
     remote_mcp_relays tavra_agent_access_requests`],
  ['data-deletion',          `lib database accounts/state memberships records relay ${AGENTS} hosted-mcp`,
    'account_deletion_tombstones tavra_deletion_receipts deletion_intent_uses'],
  ['store',                  `${TOOLS} accounts/state memberships records token-issuer ${AGENTS} hosted-mcp data-deletion`],
  ['accounts',               `${TOOLS} memberships agents/access store`,
    `account_sessions account_email_codes account_pending_signups account_login_states account_two_step
     account_recovery_codes account_used_codes account_credential_finishes account_rate_limits account_known_networks
     account_server_setup`],
  ['vault',                  `${TOOLS} store`],
  ['accounts-site',          `${TOOLS} oauth memberships data-deletion store accounts`,
    `orgs org_memberships org_invites org_events v1_enrol_keys v1_parent_ids v1_delegations v1_codes deletion_operations
     deletion_deliveries oidc_codes oidc_access_tokens oidc_reauth_markers oidc_rate_limits oauth_dynamic_clients
     oauth_resource_codes oauth_resource_families oauth_resource_access_tokens oauth_refresh_tokens`],
  ['api',                    `${TOOLS} relay memberships site-evidence token-issuer ${AGENTS} hosted-mcp data-deletion store accounts vault accounts-site`],
  ['settings',               `${TOOLS} token-issuer agents/evidence agents/uses store accounts accounts-site api`],
]

const CLIENT = 'agent-broker passport-spec web-core web-core/src/records tavra-ui desktop-bridge'

// biome-ignore format: a table reads by its columns
const page = [
  // room      may use
  ['lib',       CLIENT],
  ['ui',        `${CLIENT} lib`],
  ['screens',   `${CLIENT} lib ui local-agents/src/ids`],
  ['vault-app', `${CLIENT} lib ui screens web-core/src/accounts web-core/src/sharing-workflow`],
]

// biome-ignore format: a table reads by its columns
const apps = [
  // room            may use
  ['server/src/*',    ''],
  ['mcp-native-host', 'agent-broker tavra-mcp durable-rows local-agents local-agents/src/ids'],
  ['web/host',        'server/src/*'],
  ['relay',           'tavra-agent'],
  ['web/src/*',       'tavra-ui'],
]

// biome-ignore format: a table reads by its columns
const desktop = [
  // room               may use
  ['src/lib',            ''],
  ['src/lending',        ''],
  ['src/runtime',        ''],
  ['src/app-scheme',     'web-core src/runtime'],
  ['src/bridge-scripts', 'desktop-bridge src/app-scheme'],
  ['src/settings',       'desktop-bridge'],
  ['src/lock',           'desktop-bridge src/runtime'],
  ['src/vault',          'agent-broker web-core web-core/src/records web-core/src/accounts durable-rows src/lib src/lending src/lock src/runtime'],
  ['src/gateway',        'agent-broker local-agents/src/ids durable-rows src/lib src/lending'],
  ['src/app-settings',   'agent-broker local-agents local-agents/src/ids src/gateway'],
  ['src/cloud-tickets',  'web-core tavra-agent durable-rows src/lib src/lending src/lock src/gateway'],
  ['src/agent-browser/words',      ''],
  ['src/agent-browser/page',       'src/bridge-scripts src/agent-browser/words'],
  ['src/agent-browser/redaction',  ''],
  ['src/agent-browser/risk',       ''],
  ['src/agent-browser/rules',      'desktop-bridge'],
  ['src/agent-browser/classifier', `desktop-bridge src/agent-browser/words src/agent-browser/page src/agent-browser/risk
    src/agent-browser/rules`],
  ['src/agent-browser',  `desktop-bridge web-core tavra-agent durable-rows src/lib src/lending src/runtime src/gateway
    src/cloud-tickets`],
  ['src/vault-runtime',  `web-core web-core/src/accounts tavra-agent durable-rows src/lib src/runtime src/lock src/vault src/gateway
    src/cloud-tickets src/agent-browser`],
  ['src/shield',         `desktop-bridge web-core web-core/src/accounts tavra-agent durable-rows local-agents/src/ids src/lib src/lending
    src/runtime src/lock src/vault src/gateway src/app-settings src/cloud-tickets src/agent-browser src/agent-browser/rules
    src/vault-runtime`],
  ['src/agent-shield',   'local-agents local-agents/src/ids src/runtime'],
  ['src/server',         'desktop-bridge apps/server/src/* src/settings'],
  ['src/channels',       'desktop-bridge src/runtime src/app-scheme'],
  ['src/links',          'durable-rows src/runtime src/app-scheme'],
  ['src/menus',          'apps/mcp-native-host src/runtime'],
  ['src/unlock-window',  'tavra-ui desktop-bridge src/runtime'],
  ['src/window',         'src/runtime src/app-scheme src/settings src/links'],
  ['src/*',              'desktop-bridge web-core web-core/src/accounts apps/web/host'],
  ['chromium-shell',     'src/runtime src/app-scheme src/bridge-scripts'],
  ['packaging',          ''],
  ['bin',                'apps/web/host src/runtime src/bridge-scripts src/shield src/* chromium-shell'],
]

/** @type {readonly Room[]} */
export const rooms = [
  ...within('packages', packages),
  ...within('apps', apps),
  ...within('apps/server/src', server),
  ...within('apps/web/src', page),
  ...within('apps/desktop', desktop),
]

/**
 * A room is named by its folder within the base, by its whole folder, or else by the one within `packages`.
 * @param {string} base
 * @param {string[][]} table
 * @returns {Room[]}
 */
function within(base, table) {
  const names = table.map(([name]) => name)
  return table.map(([name = '', imports = '', tables = '']) => ({
    folder: `${base}/${name}`,
    imports: words(imports).map((other) =>
      other.startsWith('apps/') ? other : `${names.includes(other) ? base : 'packages'}/${other}`,
    ),
    tables: words(tables),
  }))
}

/** @param {string} text */
function words(text) {
  return text.split(/\s+/).filter(Boolean)
}
