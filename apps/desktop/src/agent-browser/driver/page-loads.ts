/**
 * Follows what a window loads, and tells whether a page of the site stands there.
 *
 * A load can end in many ways: by a page, by the browser's own page about an error, or by nothing, as after a download. Some
 * never end. Then they are given up, since the engine runs no script in a page that still loads.
 */
import type { DesktopWindow } from '../../runtime/desktop-runtime.ts'
import { endsInTime, type Timers } from './in-time.ts'

/** A page often goes on to the next one right after it has loaded. */
export const SETTLE_QUIET_MS = 200

/** Chromium's code for a load that was stopped. The page before it stays. */
const ABORTED = -3

export function createPageLoads(window: DesktopWindow, loadTimeoutMs: number, timers: Timers) {
  const contents = window.webContents
  let hasPage = false
  /** Another page is on its way. */
  let isAwaited = false
  /** The address that was asked for last, and what became of it. */
  let wanted = ''
  let hasStarted = false
  let isOnItsWay = false
  let hasArrived = false
  let isGone = false
  let atRest: (() => void)[] = []

  contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame) return
    if (isSameDocument) {
      // The page stays, and only another part of it is shown.
      hasArrived ||= url === wanted
      return
    }
    isAwaited = true
    // The page before it can go elsewhere at the same moment, and win.
    isOnItsWay = !hasStarted || url === wanted
    hasStarted = true
  })
  contents.on('did-navigate', () => {
    hasPage = true
    hasArrived ||= isOnItsWay
    isAwaited = false
  })
  contents.on('did-fail-load', (_event, code, _description, _url, isMainFrame) => {
    if (!isMainFrame || !isAwaited || code === ABORTED) return
    hasPage = false
    isAwaited = false
  })
  contents.on('render-process-gone', () => {
    hasPage = false
  })
  contents.on('did-stop-loading', () => {
    // What was on its way had no page to show: a download, for example.
    isAwaited = false
    rest()
  })
  window.on('closed', () => {
    isGone = true
    hasPage = false
    rest()
  })

  function rest() {
    for (const resolve of atRest) resolve()
    atRest = []
  }

  async function stopsLoading() {
    if (!isGone && contents.isLoading()) await new Promise<void>((resolve) => atRest.push(resolve))
  }

  /** Returns false when a page was on its way, and has to be given up. */
  async function comesToRest(loading = stopsLoading()): Promise<boolean> {
    const isInTime = await endsInTime(loading, loadTimeoutMs, timers)
    if (isInTime) return true
    const isLost = isAwaited
    isAwaited = false
    if (!isGone) contents.stop()
    return !isLost
  }

  return {
    /** Whether there is a page to work with. */
    hasPage: () => hasPage,

    async navigate(url: string): Promise<boolean> {
      if (isGone) return false
      wanted = URL.parse(url)?.href ?? url
      hasStarted = false
      hasArrived = false
      const loading = window.loadURL(url).catch(() => {})
      await comesToRest(loading.then(stopsLoading))
      return hasArrived && hasPage
    },

    async settle(): Promise<boolean> {
      const isFirstThere = await comesToRest()
      await new Promise<void>((resolve) => timers.setTimeoutFn(resolve, SETTLE_QUIET_MS))
      const isNextThere = await comesToRest()
      return isFirstThere && isNextThere && hasPage
    },
  }
}
