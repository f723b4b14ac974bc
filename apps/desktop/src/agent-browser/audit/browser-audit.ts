/**
 * One row for each decision about a browser session: which session and site, what kind of action, and what came of it.
 *
 * A row of any other form is refused, so that no page's text, address or secret is ever kept. Rows live in memory and end
 * with the app.
 */
import { ACTION_CLASSES } from '@orvane-tavra/desktop-bridge'
import type { JudgedClass } from '../rules/action-rules.ts'
import { isId, isPurpose } from '../sessions/browser-grant.ts'

export const AUDIT_CLASSES: readonly string[] = [...ACTION_CLASSES, 'unknown']
export const AUDIT_OUTCOMES = ['allowed', 'blocked', 'asked'] as const

export interface BrowserAuditRow {
  /** In milliseconds. */
  at: number
  sessionId: string
  grantId: string
  agentId: string
  runId: string
  /** The owner's own words. */
  purpose: string
  site: string
  actionClass: JudgedClass
  outcome: (typeof AUDIT_OUTCOMES)[number]
}

/** The owner sees the newest 50. */
const KEPT_ROWS = 1000

/** Pages can also stand on hosts that nobody can name as a site, such as `my_shop.example`. */
const PAGE_SITE = /^(?:[a-z0-9._-]{1,253}|\[[0-9a-f:]{2,45}\])(?::\d{1,5})?$/

const FIELDS: Record<keyof BrowserAuditRow, (value: unknown) => boolean> = {
  at: (value) => Number.isSafeInteger(value) && Number(value) > 0,
  sessionId: isId,
  grantId: isId,
  agentId: isId,
  runId: isId,
  purpose: isPurpose,
  site: (value) => typeof value === 'string' && PAGE_SITE.test(value),
  actionClass: (value) => AUDIT_CLASSES.includes(value as string),
  outcome: (value) => AUDIT_OUTCOMES.includes(value as BrowserAuditRow['outcome']),
}

export function validateAuditEntry(row: unknown): row is BrowserAuditRow {
  if (typeof row !== 'object' || row === null || Array.isArray(row)) return false
  const fields = Object.entries(FIELDS)
  if (Object.keys(row).length !== fields.length) return false
  return fields.every(([name, isValid]) => Object.hasOwn(row, name) && isValid(row[name as keyof typeof row]))
}

export type BrowserAudit = ReturnType<typeof createBrowserAudit>

export function createBrowserAudit({ clock = Date.now }: { clock?: () => number } = {}) {
  const rows: BrowserAuditRow[] = []
  return {
    /** Returns whether the row is stored. */
    record(row: Omit<BrowserAuditRow, 'at'>): boolean {
      const stored = { ...row, at: clock() }
      if (!validateAuditEntry(stored)) return false
      rows.push(stored)
      if (rows.length > KEPT_ROWS) rows.shift()
      return true
    },
    /** Returns the rows, oldest first. */
    rows: (): BrowserAuditRow[] => rows.map((row) => ({ ...row })),
  }
}
