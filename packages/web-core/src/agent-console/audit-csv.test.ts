/*
 * Compares whole strings from auditToCsv with the expected text: the header, the empty cells, the
 * quoting and the apostrophe before a text that begins like a formula.
 */
import type { VaultAuditEvent } from '@orvane-tavra/agent-broker'
import { expect, it } from 'vitest'
import { auditToCsv } from './audit-csv.ts'

const HEADER = 'createdAt,agentId,operation,targetType,targetId,purpose,eventType,status,runId,approvalId,receiptId\r\n'

/**
 * Cuts the header off by its length, so that a case spells out its own line alone. The cast lets
 * an event carry a single field.
 */
const exported = (fields: Partial<VaultAuditEvent>) => auditToCsv([fields as VaultAuditEvent]).slice(HEADER.length)

it('writes a line for each event, with empty cells for what it doesn’t say', () => {
  const event = { createdAt: '2026-01-01', operation: 'USE', purpose: 'Pay', runId: 'run-1', approvalId: null } as const
  expect(auditToCsv([event, event] as unknown as VaultAuditEvent[])).toBe(
    `${HEADER}${'2026-01-01,,USE,,,Pay,,,run-1,,\r\n'.repeat(2)}`,
  )
  expect(auditToCsv()).toBe(HEADER)
})

// What an agent says about itself must neither run in a spreadsheet nor break out of its cell.
it.each([
  ['=HYPERLINK("https://evil.example")', `"'=HYPERLINK(""https://evil.example"")"`],
  ['-1, then more', `"'-1, then more"`],
  ['+1', "'+1"],
  ['@SUM(A1)', "'@SUM(A1)"],
  ['\t=1', "'\t=1"],
  ['\r=1', `"'\r=1"`],
  ['one\n=two', '"one\n=two"'],
  ['Read;=1+1;a; b', "Read;'=1+1;a; b"],
  ['1 = 1', '1 = 1'],
])('writes the purpose %j so that it stays a text', (purpose, cell) => {
  // Purpose is the sixth of eleven columns, hence five commas on either side.
  expect(exported({ purpose })).toBe(`,,,,,${cell},,,,,\r\n`)
})

it('treats an agent’s name like its purpose', () => {
  expect(exported({ agentId: '=1' })).toBe(",'=1,,,,,,,,,\r\n")
})
