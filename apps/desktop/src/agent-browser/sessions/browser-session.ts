/** The state of one browser session, and what all sessions share. It lives in memory only. */
import { randomUUID } from 'node:crypto'
import type { BrowserAudit } from '../audit/browser-audit.ts'
import type { BrowserDriver } from '../driver/browser-driver.ts'
import { createDeclinedDeeds, type Declined, type DeclinedDeeds, type Deed } from '../gate/declined-deeds.ts'
import type { Offer } from '../gate/offered-addresses.ts'
import { createWrittenTexts, type WrittenTexts } from '../gate/written-texts.ts'
import { createPageSockets, type PageSockets } from '../network/page-sockets.ts'
import type { NeedsOwnerReason } from '../owner/needs-owner.ts'
import type { AskedOwner, Owner } from '../owner/owner-queue.ts'
import { createDigestRedactor, type DigestRedactor } from '../redaction/digest-redactor.ts'
import type { ChangeMemory } from '../risk/change-memory.ts'
import type { JudgedClass } from '../rules/action-rules.ts'
import type { NavigableOptions } from '../rules/allowed-sites.ts'
import type { LoginLender } from '../sign-in/login-lender.ts'
import type { BrowserGrant } from './browser-grant.ts'
import type { EndCode } from './end-codes.ts'
import type { GrantLimits } from './grant-limits.ts'

export interface SessionServices extends NavigableOptions {
  owner: Owner
  audit: Pick<BrowserAudit, 'record'>
  /** Without it, the owner signs in by herself. */
  credentials?: LoginLender
  changeMemory: ChangeMemory
  clock: () => number
  /** Tells whoever shows the sessions that one of them is in another state. */
  changed(): void
  end(session: BrowserSession, code: EndCode): Promise<unknown>
}

/** One question of the agent to the owner, until she says no or the agent has fetched her answer. */
export interface OwnerApproval {
  /** What the agent wants to act on. It has one question at a time. */
  subject: string
  deeds: readonly Deed[]
  status: 'pending' | 'approved' | 'expired' | 'failed'
  asked: AskedOwner
}

/** The window is in the owner's hands. */
export interface HandOver {
  reason: NeedsOwnerReason
  asked: AskedOwner
  /** Where she has been. */
  readonly sites: Set<string>
  /** She only looks at what has happened, and the gate goes on refusing what the page wants to change. */
  isGuarded: boolean
}

/** What the page may send because of one action. */
export interface ChangeWindow {
  untilMs: number
  actionClass: JudgedClass
  site: string
  /** The page on which it began. */
  fromUrl: string
  linkTarget: string | null
  expected: { method: string; url: string; bodyDigest: string } | null
  /** It is Tavra's own sign-in. */
  isSignIn: boolean
  /** The change, or the address that was asked for, has been let through. */
  isSent: boolean
  /** Where that went, and what the page has posted by itself on its way on. None of it goes twice. */
  readonly sentTo: Set<string>
  /** Until when the site may lead on to the page that answers it. */
  answerUntilMs: number
  /** The page goes on by itself, and no longer where the site's answer leads. */
  isOwnWay: boolean
  /** The gate has kept the page from going on after a change that was let through. */
  hasRefusedWay: boolean
  /** The page wanted to change something and wasn't let. */
  hasRefusedChange: boolean
  /** The page wanted to open another window, and that was what the action was for. */
  hasRefusedWindow: boolean
  /** It led to what the owner has declined. */
  declined: Declined | null
}

export interface TypedLogin {
  what: 'user_name' | 'password'
  /** Of the page that got it. */
  url: string
  /** Where its form was sent. */
  sentTo: string
}

export interface BrowserSession {
  readonly id: string
  readonly grant: BrowserGrant
  readonly limits: GrantLimits
  readonly services: SessionServices
  readonly createdAt: number
  lastActiveAt: number
  driver: BrowserDriver
  hasEnded: boolean

  /** What the owner is asked, or has answered and the agent hasn't fetched, by a digest of exactly that action. */
  readonly approvals: Map<string, OwnerApproval>
  /** What she has declined, and by digests the questions themselves. It holds until the session ends. */
  readonly declined: DeclinedDeeds
  readonly declinedQuestions: Set<string>
  /** While the owner is at work in the window, the agent waits. */
  handOver: HandOver | null
  /** The page that the owner has used. The agent gets nothing of it, and nobody is asked about it again. */
  ownersDocument: string | null
  /** That page couldn't be closed to the agent yet, so the agent's next call has to do it first. */
  isBarrierDue: boolean

  /** What the page may send because of the agent's last action. */
  changeWindow: ChangeWindow | null
  readonly sockets: PageSockets
  /** The sites on which something was refused. The owner sees a row for each, however often a page tries. */
  readonly refusedSites: Set<string>

  /** The page whose element ids the agent has. */
  agentsDocument: string | null
  /** The sites whose pages the agent has read: what it types elsewhere may come from there. */
  readonly readSites: Set<string>
  /** What the agent has typed: a page may show it as if it were its own. */
  readonly written: WrittenTexts
  /** The links with a query on the pages of the session, by their address. */
  readonly offers: Map<string, Offer>
  /** The page that the owner has let the agent read, where each reading needs her yes. */
  readableDocument: string | null

  /**
   * What the gate has refused since the agent's last action: a change for which that was, which may look done on the page, or one
   * that the next page wanted by itself.
   */
  lateRefusal: 'none' | 'of_action' | 'of_page' | 'told'
  /** The agent's last click was sent, but its answer was that the owner is needed. */
  isSentUntold: boolean

  readonly redactor: DigestRedactor
  /** Where Tavra or the owner has signed in. If such a site wants the password again, it is for something else. */
  readonly signedInSites: Set<string>
  /** What Tavra has typed last, while the agent has done nothing since: what the site asks for next belongs to it. */
  lastTyped: TypedLogin | null
  /** The address that the agent has opened last. */
  wantedUrl: string
  /** The page has come by a form that the agent has sent. Where that might have mattered, links don't end it. */
  ledByForm: 'no' | 'harmless' | 'serious'
}

/** A session that waits for its window. */
export function newSession(grant: BrowserGrant, limits: GrantLimits, services: SessionServices): BrowserSession {
  const nowMs = services.clock()
  return {
    id: randomUUID(),
    grant,
    limits,
    services,
    createdAt: nowMs,
    lastActiveAt: nowMs,
    driver: NO_WINDOW,
    hasEnded: false,
    approvals: new Map(),
    declined: createDeclinedDeeds(),
    declinedQuestions: new Set(),
    handOver: null,
    ownersDocument: null,
    isBarrierDue: false,
    changeWindow: null,
    sockets: createPageSockets(),
    refusedSites: new Set(),
    agentsDocument: null,
    readSites: new Set(),
    written: createWrittenTexts(),
    offers: new Map(),
    readableDocument: null,
    lateRefusal: 'none',
    isSentUntold: false,
    redactor: createDigestRedactor(),
    signedInSites: new Set(),
    lastTyped: null,
    wantedUrl: '',
    ledByForm: 'no',
  }
}

const NO_WINDOW: BrowserDriver = {
  navigate: async () => false,
  call: () => Promise.reject(new Error('there is no window yet')),
  url: () => '',
  settle: async () => false,
  takeBlocked: () => [],
  reveal() {},
  hide() {},
  destroy: async () => {},
}
