/**
 * The lock of the vault that the window's page has open.
 *
 * Only the page can lock it, so the main process asks. If no answer comes, it ends the page's process, and the open vault
 * with it. The window then loads the page again.
 */
import { randomBytes } from 'node:crypto'
import type { DesktopContents } from '../runtime/desktop-runtime.ts'

const ANSWER_MS = 1500
/** A page that is still loading can't answer yet, and has no vault open. */
const LOADING_MS = 30_000
/** The last part of both. */
const HEARING_MS = 100

interface PageLockOptions {
  /** The main window's page, or null while there is none. */
  contents: () => Pick<DesktopContents, 'send' | 'forcefullyCrashRenderer'> | null
  /** Only the script that stands between page and main process knows it. */
  launchToken: string
  /** How long a page that has loaded may take to lock. */
  answerMs?: number
}

export function createPageLock({ contents, launchToken, answerMs = ANSWER_MS }: PageLockOptions) {
  const gate = createLockGate(ask)
  let asked: { requestId: string; timer: NodeJS.Timeout } | null = null
  let isReady = false

  function ask() {
    const requestId = randomBytes(12).toString('hex')
    const mostMs = isReady ? answerMs : LOADING_MS
    asked = { requestId, timer: setTimeout(hearWhatWaits, mostMs - HEARING_MS).unref() }
    contents()?.send('tavra-desktop-lock', requestId)
  }

  /** This process may have been busy all the time, with the start of the vault server in it. Then the answer still waits. */
  function hearWhatWaits() {
    if (asked) asked.timer = setTimeout(endPage, HEARING_MS).unref()
  }

  function endPage() {
    forget()
    contents()?.forcefullyCrashRenderer()
  }

  function forget() {
    clearTimeout(asked?.timer)
    asked = null
    gate.complete()
  }

  return {
    request() {
      if (contents()) gate.request()
    },

    /** Takes the message of a page that has locked. */
    answered(message: unknown) {
      const { token, requestId } = (message ?? {}) as Record<string, unknown>
      if (asked && token === launchToken && requestId === asked.requestId) forget()
    },

    /** The page has loaded and takes requests. It does so before anybody can open the vault. */
    markReady() {
      if (isReady) return
      isReady = true
      forget()
    },

    /** Another page has taken the place of this one. */
    markNotReady() {
      isReady = false
      forget()
    },

    cancel: forget,
  }
}

/** Lets one request through at a time. */
export function createLockGate(send: () => void) {
  let isPending = false
  return {
    /** Returns whether it has sent one. */
    request(): boolean {
      if (isPending) return false
      isPending = true
      send()
      return true
    },
    complete() {
      isPending = false
    },
  }
}
