/*
 * Turns the doctor's result into aligned lines: the browsers, the agents, each client's checks,
 * then a closing line of advice.
 */
import type { CheckName } from './check.ts'
import type { DoctorResult } from './doctor.ts'

const CHECK_LABELS: Readonly<Record<CheckName, string>> = {
  local_mcp: 'Tavra helper',
  tool_surface: 'Tools',
  extension_session: 'Extension',
  grant_surface: 'Agent access',
  browser_registration: 'Browsers',
}

/** Writes the doctor's result for people, a line for each check. */
export function plainReport(result: DoctorResult): string {
  // Findings can have `ok: false` too, so the presence of `error` is what tells the two results
  // apart.
  if ('error' in result) return `${column('PROBLEM')}Setup: ${result.error}. Run the setup (install-host) again.\n`

  const { ok, registration, agents, clients } = result
  const lines = [
    `${status(registration)}${CHECK_LABELS.browser_registration}: ${registration.detail}`,
    ...agents.map(({ id, name }) => `${column('AGENT')}${id} · ${name}`),
    ...clients.flatMap(({ clientId, checks }) =>
      checks.map((check) => `${status(check)}${clientId} · ${CHECK_LABELS[check.name]}: ${check.detail}`),
    ),
    '',
    ok ? 'Everything is connected.' : 'Fix the first PROBLEM line, then run this check again.',
  ]
  return `${lines.join('\n')}\n`
}

function status({ ok }: { ok: boolean }): string {
  return column(ok ? 'OK' : 'PROBLEM')
}

function column(text: string): string {
  // Nine is two more than the length of PROBLEM, so OK is followed by seven spaces and the texts
  // line up.
  return text.padEnd(9)
}
