import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'

// biome-ignore format: one line is easier to compare with an export
export const AUDIT_CSV_COLUMNS = [
  'createdAt', 'agentId', 'operation', 'targetType', 'targetId', 'purpose', 'eventType', 'status', 'runId', 'approvalId', 'receiptId',
] as const satisfies readonly (keyof VaultAuditEvent)[]

/** Returns the events as a table for spreadsheets (RFC 4180), with the names of the columns in the first line. */
export function auditToCsv(events: readonly VaultAuditEvent[] = []): string {
  const lines = events.map((event) => AUDIT_CSV_COLUMNS.map((column) => cellOf(event[column])))
  return [AUDIT_CSV_COLUMNS, ...lines].map((cells) => `${cells.join(',')}\r\n`).join('')
}

function cellOf(value: string | null | undefined): string {
  const given = value ?? ''
  // An agent chooses its name and purpose. A spreadsheet would run a text that begins like a formula. Some spreadsheets
  // begin a new cell after each semicolon.
  const text = given.replace(/^(?=[=+\-@\t\r])|(?<=;)(?=[=+\-@])/g, "'")
  return /[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
