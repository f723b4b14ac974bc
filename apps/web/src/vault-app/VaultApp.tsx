/*
 * Chooses what to draw from the app's state. While the vault is not unlocked, EntryPlace gets the
 * whole screen; once it is, the address picks between the consent question, an approval and the
 * open vault. Three effects tie the app to the page, to the back button and to what must go on
 * after an unlock. The state's generation is the key of both branches, so a new number throws away
 * their components with their local state.
 */
import { lazy, Suspense, useEffect, useState } from 'react'
import { matchApprovalsRoute } from '../lib/approvals-route.ts'
import type { createDisplayPreferences } from '../lib/display-preferences.ts'
import { usePath } from '../lib/path.ts'
import { CONSENT_PATH } from '../lib/pending-consent.ts'
import { useStore } from '../lib/use-store.ts'
import { StatusScreen } from '../screens/entry/index.ts'
import { CrashGuard } from '../ui/CrashGuard.tsx'
import { ReenterPasswordDialog } from '../ui/ReenterPasswordDialog.tsx'
import { loadApprovals, loadConsent } from './agents/load-agent-pages.ts'
import type { App } from './app.ts'
import { followBackButton } from './back-button.ts'
import { explain } from './connection.ts'
import { EntryPlace } from './entry/EntryPlace.tsx'
import { loadEntryFlows } from './entry/load-entry-flows.ts'
import { resumeAfterUnlock } from './entry/resume-after-unlock.ts'
import { fetchLatePieces } from './late-pieces.ts'
import { loadOpenVault } from './open-vault/load-open-vault.ts'
import { listenToPage } from './page-events.ts'

/**
 * Suspense below covers the wait for these three with the loading view of EntryPlace.
 */
const OpenVault = lazy(loadOpenVault)
const Approvals = lazy(loadApprovals)
const Consent = lazy(loadConsent)

interface VaultAppProps {
  app: App
  preferences: ReturnType<typeof createDisplayPreferences>
}

/** Draws the place where the person is. A lock builds everything anew, so that no screen keeps what was typed. */
export function VaultApp({ app, preferences }: VaultAppProps) {
  const state = useStore(app.state)
  const display = useStore(preferences)
  useEffect(() => listenToPage(app), [app])
  useEffect(() => followBackButton(app), [app])
  useEffect(() => resumeAfterUnlock(app), [app])
  const path = usePath()

  const { place, open, generation } = state
  const isOpen = place.view === 'unlocked'
  useEffect(() => {
    // Nothing waits for this promise. The effect depends on isOpen alone, so further state changes
    // in an open vault don't start it again.
    if (isOpen) void fetchLatePieces('openVault')
  }, [isOpen])

  // React keeps the previous drawing in memory. Drawing twice after a lock replaces it, and the open vault is gone.
  const [, drawAgain] = useState(generation)
  // When generation goes from 3 to 4, the first drawing still holds 3 here; the effect then sets
  // 4, which causes the second one. Setting an equal number changes nothing, so it ends there.
  useEffect(() => drawAgain(generation), [generation])

  /** What the address leads to. Questions stand alone: who answers one on a phone needs nothing else. */
  function placeAt(openPath: string) {
    const approvals = matchApprovalsRoute(openPath)
    if (openPath === CONSENT_PATH) return <Consent app={app} />
    if (approvals) return <Approvals app={app} requestId={approvals.requestId} />
    return <OpenVault app={app} preferences={display} />
  }

  // The address isn't looked at before the unlock. A link to an approval therefore survives the
  // sign-in, and placeAt follows it afterwards.
  if (!isOpen) {
    return (
      <>
        <EntryPlace key={generation} app={app} state={state} />
        <div aria-live="polite">{open.toast && <p className="toast">{open.toast}</p>}</div>
      </>
    )
  }
  return (
    <CrashGuard
      key={generation}
      fallback={(error) => (
        <StatusScreen
          title="Orvane Tavra"
          subtitle={explain(error, () => 'Something went wrong on this page. Load it again to go on.')}
          actions={[{ label: 'Load again', run: app.reload }]}
        />
      )}
    >
      <Suspense fallback={<EntryPlace app={app} state={{ ...state, place: { view: 'loading' } }} />}>
        {placeAt(path)}
      </Suspense>
      {open.passwordRequestId && (
        <ReenterPasswordDialog
          key={open.passwordRequestId}
          onCheck={async (password) => (await loadEntryFlows()).checkVaultPassword(app, password)}
          onDone={(password) => app.passwordPrompt.settle(open.passwordRequestId, password)}
          onCancel={() => app.passwordPrompt.settle(open.passwordRequestId, '')}
        />
      )}
    </CrashGuard>
  )
}
