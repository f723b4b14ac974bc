/**
 * What browser sessions wait for: the owner's yes to one action, or something that only she can do in the window.
 *
 * A request ends with her answer, after ten minutes as "expired", or when its session takes it back. It is kept in memory
 * only, since it says what stood on a page.
 */
import { randomUUID } from 'node:crypto'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { NeedsOwnerReason } from './needs-owner.ts'
import { ownerSentence } from './owner-sentence.ts'

export const REQUEST_TTL_MS = 600_000

/** What the owner needs to know to approve exactly this action. Most of it is the page's or the agent's own words. */
export interface ActionDetail {
  /** Host and path. */
  page?: string | null
  /** What the pressed element says. */
  what?: string | null
  /** Under which headings that stands. */
  heading?: string | null
  /** What the agent types. */
  value?: string | null
  /** Host, path and query of the link or form. */
  destination?: string | null
  amount?: string | null
  currency?: string | null
  recipient?: string | null
  /** The other sites whose pages the agent has read. */
  readFrom?: readonly string[]
}

interface RequestBase {
  sessionId: string
  site: string
}
export interface ApprovalRequest extends RequestBase {
  kind: 'approve_action'
  actionClass: JudgedClass
  detail?: ActionDetail
}
export interface HandOverRequest extends RequestBase {
  kind: 'needs_owner'
  reason: NeedsOwnerReason
}
export type OwnerRequest = ApprovalRequest | HandOverRequest

export type OwnerAnswer = 'approved' | 'declined' | 'done' | 'expired'

export interface AskedOwner {
  id: string
  /** Never settles when the request is taken back. */
  result: Promise<OwnerAnswer>
  cancel(): void
}

/** What a session needs of the queue. */
export interface Owner {
  ask(request: OwnerRequest): AskedOwner
}

/** A request as the owner's screen shows it, with its times in milliseconds. */
export interface OpenRequest {
  id: string
  kind: OwnerRequest['kind']
  site: string
  actionClass: JudgedClass | null
  reason: NeedsOwnerReason | null
  createdAt: number
  expiresAt: number
  text: string
}

export interface OwnerQueueOptions {
  clock?: () => number
  ttlMs?: number
  /** Called after every change. */
  onChange?: () => void
}

interface Entry {
  request: OwnerRequest
  createdAt: number
  resolve: (answer: OwnerAnswer) => void
  timer: NodeJS.Timeout
}

const ANSWERS: Record<OwnerRequest['kind'], readonly string[]> = {
  approve_action: ['approved', 'declined'],
  needs_owner: ['done', 'declined'],
}

export type OwnerQueue = ReturnType<typeof createOwnerQueue>

export function createOwnerQueue({ clock = Date.now, ttlMs = REQUEST_TTL_MS, onChange }: OwnerQueueOptions = {}) {
  const entries = new Map<string, Entry>()

  function changed() {
    try {
      onChange?.()
    } catch {
      // Whoever shows the requests reads them again anyway.
    }
  }

  function remove(id: string): Entry | undefined {
    const entry = entries.get(id)
    clearTimeout(entry?.timer)
    entries.delete(id)
    return entry
  }

  function resolve(id: string, answer: OwnerAnswer): boolean {
    const entry = remove(id)
    if (!entry) return false
    entry.resolve(answer)
    changed()
    return true
  }

  function ask(request: OwnerRequest): AskedOwner {
    const id = randomUUID()
    const { promise: result, resolve: settle } = Promise.withResolvers<OwnerAnswer>()
    const timer = setTimeout(resolve, ttlMs, id, 'expired').unref()
    entries.set(id, { request: { ...request }, createdAt: clock(), resolve: settle, timer })
    changed()
    const cancel = () => {
      if (remove(id)) changed()
    }
    return { id, result, cancel }
  }

  function show([id, { request, createdAt }]: [string, Entry]): OpenRequest {
    return {
      id,
      kind: request.kind,
      site: request.site?.slice(0, 253) || 'a site',
      actionClass: request.kind === 'approve_action' ? request.actionClass : null,
      reason: request.kind === 'needs_owner' ? request.reason : null,
      createdAt,
      expiresAt: createdAt + ttlMs,
      text: ownerSentence(request),
    }
  }

  return {
    ask,
    /** Returns the open requests, oldest first. */
    list: () => [...entries].map(show),
    /** Returns false, and leaves the request open, for an answer that it doesn't take. */
    answer(id: string, answer: string): boolean {
      const kind = entries.get(id)?.request.kind
      return kind !== undefined && ANSWERS[kind].includes(answer) && resolve(id, answer as OwnerAnswer)
    },
    /** Takes every request back. Nobody who waits for one hears anything more. */
    cancelAll(): void {
      for (const id of [...entries.keys()]) remove(id)
      changed()
    },
  }
}
