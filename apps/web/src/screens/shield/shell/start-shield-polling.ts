/**
 * Calls `refresh` after each interval while the page is in sight, and at once when the owner returns to it. One refresh ends
 * before the next begins. Returns the function that ends it.
 */
export function startShieldPolling(refresh: () => Promise<void>, intervalMs: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isRefreshing = false
  let isStopped = false

  async function refreshNow() {
    clearTimeout(timer)
    if (document.hidden || isRefreshing) return
    isRefreshing = true
    await refresh().catch(() => {})
    isRefreshing = false
    schedule()
  }

  function schedule() {
    if (!isStopped && !document.hidden) timer = setTimeout(refreshNow, intervalMs)
  }

  document.addEventListener('visibilitychange', refreshNow)
  schedule()
  return () => {
    isStopped = true
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', refreshNow)
  }
}
