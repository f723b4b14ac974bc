/**
 * The one door through which a window reaches the vault of the main process.
 *
 * Each command reads its input, and answers a bounded copy that holds no session and no key. An answer is dropped when the
 * window has gone meanwhile, or the vault was locked. Passwords and codes are only lent to the sign-in. Every refusal has
 * the same text.
 */

import { isWithin } from '../../lib/plain-records.ts'
import type { Sender } from '../../runtime/desktop-runtime.ts'
import type { DesktopVaultItems, RemoveAnswer, RevealAnswer, SaveAnswer } from '../items/desktop-vault-items.ts'
import type { ItemView } from '../items/item-view.ts'
import { readItemVersion } from '../items/save-request.ts'
import { refuseUnless } from '../refuse-unless.ts'
import { itemAnswer, removeAnswer, revealAnswer, saveAnswer } from './command-answers.ts'
import { readCredentials, readNothing, readSave, readSecondFactor } from './command-inputs.ts'

/** What the commands need of the vault's session. */
export interface MainVault {
  signIn(credentials: { email: string; password: string }): Promise<VaultCommandAnswers['signIn']>
  completeSecondFactor(code: string): Promise<VaultCommandAnswers['completeSecondFactor']>
  /** Has locked when it returns. */
  lock(): void
  isUnlocked(): boolean
  /** The generation changes with every lock and sign-in. */
  context(): { ownerId: string; generation: number } | null
}

export type VaultState =
  { unlocked: true; ownerId: string; generation: number } | { unlocked: false; ownerId: null; generation: null }

export interface VaultCommandAnswers {
  signIn: { status: 'unlocked' | 'second_factor_required' }
  completeSecondFactor: { status: 'unlocked' }
  lock: VaultState
  state: VaultState
  'items.list': ItemView[]
  'items.save': SaveAnswer
  'items.reveal': RevealAnswer
  'items.remove': RemoveAnswer
}

type VaultCommands = {
  [Name in keyof VaultCommandAnswers]: (
    event: Sender,
    input: unknown,
  ) => VaultCommandAnswers[Name] | Promise<VaultCommandAnswers[Name]>
}

export interface DesktopVaultCommandsOptions {
  vault: MainVault
  items: DesktopVaultItems
  /** Says whether the window that sent this may command the vault. */
  isTrustedSender(event: Sender): boolean
  maxPending?: number
  maxRequestBytes?: number
  maxResultBytes?: number
  maxListItems?: number
}

const MEBIBYTE = 2 ** 20

export function createDesktopVaultCommands(options: DesktopVaultCommandsOptions) {
  const { vault, items, isTrustedSender } = options
  const { maxPending = 32, maxRequestBytes = MEBIBYTE, maxResultBytes = MEBIBYTE, maxListItems = 1000 } = options
  const services = [
    isTrustedSender,
    ...['signIn', 'completeSecondFactor', 'lock', 'isUnlocked', 'context'].map((name) => Object(vault)[name]),
    ...['list', 'save', 'reveal', 'remove'].map((name) => Object(items)[name]),
  ]
  // A page's process must hold none of them.
  if (process.type === 'renderer' || !services.every((service) => typeof service === 'function')) {
    throw new TypeError('Trusted main vault services required')
  }
  assertBound(maxPending, 256)
  assertBound(maxRequestBytes, MEBIBYTE)
  assertBound(maxResultBytes, MEBIBYTE)
  assertBound(maxListItems, 10_000)

  /** How many commands work on the items. */
  let pending = 0
  /** The window whose sign-in is under way. */
  let signingIn: Sender | null = null
  /** Rises with every lock and sign-in. What was begun before gets no answer. */
  let epoch = 0

  const commands: VaultCommands = {
    signIn: (event, input) => authenticate(event, readCredentials(input), (credentials) => vault.signIn(credentials)),
    completeSecondFactor: (event, input) =>
      authenticate(event, readSecondFactor(input), ({ code }) => vault.completeSecondFactor(code)),
    lock: (_event, input) => readNothing(input) && lock(),
    state: (_event, input) => readNothing(input) && state(),
    'items.list': (event, input) => useItems(event, readNothing(input), () => items.list(), listAnswer),
    'items.save': (event, input) => useItems(event, readSave(input), items.save, saveAnswer),
    'items.reveal': (event, input) => useItems(event, readItemVersion(input), items.reveal, revealAnswer),
    'items.remove': (event, input) => useItems(event, readItemVersion(input), items.remove, removeAnswer),
  }

  async function dispatch<Name extends keyof VaultCommandAnswers>(
    event: Sender,
    name: Name,
    input: unknown = {},
  ): Promise<VaultCommandAnswers[Name]> {
    try {
      refuseUnless(isTrusted(event) && Object.hasOwn(commands, name))
      const answer = await commands[name](event, input)
      refuseUnless(bytesOf(answer) <= maxResultBytes)
      return answer
    } catch {
      throw new Error('Vault command unavailable.')
    }
  }

  function assertFits(request: unknown) {
    refuseUnless(bytesOf(request) <= maxRequestBytes)
  }

  function isTrusted(event: Sender): boolean {
    try {
      return isTrustedSender(event) === true
    } catch {
      return false
    }
  }

  /** The server may keep a window waiting for minutes after it was closed. Nobody else waits for that. */
  function isSigningIn(): boolean {
    return signingIn !== null && isTrusted(signingIn)
  }

  function state(): VaultState {
    if (!vault.isUnlocked()) return { unlocked: false, ownerId: null, generation: null }
    const owner = vault.context()
    refuseUnless(owner)
    return { unlocked: true, ownerId: owner.ownerId, generation: owner.generation }
  }

  /** Nothing holds a lock back, and nothing that is under way gets an answer after it. */
  function lock(): VaultState {
    epoch++
    vault.lock()
    const locked = state()
    refuseUnless(!locked.unlocked)
    return locked
  }

  async function authenticate<Credentials extends Record<string, string>, Answer extends { status: string }>(
    event: Sender,
    credentials: Credentials,
    signIn: (credentials: Credentials) => Promise<Answer>,
  ): Promise<Answer> {
    assertFits(credentials)
    refuseUnless(pending === 0 && !isSigningIn())
    signingIn = event
    const own = ++epoch
    try {
      const { status } = await signIn(credentials)
      refuseUnless(epoch === own && isTrusted(event))
      refuseUnless(state().unlocked === (status === 'unlocked'))
      return { status } as Answer
    } finally {
      if (signingIn === event) signingIn = null
      for (const key of Object.keys(credentials)) Object.assign(credentials, { [key]: '' })
      // Whoever has closed the window wants no open vault, and nothing that waits for a second step.
      if (epoch === own && !isTrusted(event)) lock()
    }
  }

  async function useItems<Request, Result, Answer>(
    event: Sender,
    request: Request,
    use: (request: Request) => Promise<Result>,
    read: (result: Result) => Answer,
  ): Promise<Answer> {
    assertFits(request)
    refuseUnless(pending < maxPending && !isSigningIn())
    pending++
    const begun = epoch
    try {
      const { unlocked, ownerId, generation } = state()
      refuseUnless(unlocked)
      const result = await use(request)
      const now = state()
      refuseUnless(epoch === begun && isTrusted(event))
      refuseUnless(now.ownerId === ownerId && now.generation === generation)
      return read(result)
    } finally {
      pending--
    }
  }

  function listAnswer(views: Awaited<ReturnType<DesktopVaultItems['list']>>): ItemView[] {
    refuseUnless(Array.isArray(views) && views.length <= maxListItems)
    let bytes = 0
    return views.map((view) => {
      const item = itemAnswer(view)
      // Counted at once: a whole vault can be many times as long as an answer.
      bytes += bytesOf(item)
      refuseUnless(bytes <= maxResultBytes)
      return item
    })
  }

  return Object.freeze({ dispatch })
}

function assertBound(bound: number, max: number) {
  if (!isWithin(bound, max)) throw new TypeError('Invalid vault command bound')
}

function bytesOf(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value))
}
