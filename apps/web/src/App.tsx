/*
 * Asks /healthz once the page is on screen and turns the outcome into one of three sentences.
 */
import { useEffect, useState } from 'react'

type ServerState = 'asking' | 'running' | 'unreachable'

const SENTENCES: Record<ServerState, string> = {
  asking: 'Asking the vault server…',
  running: 'The vault server is running.',
  unreachable: "The vault server can't be reached.",
}

/** The first page: it says whether the vault server behind this origin answers. */
export function App({ fetch = globalThis.fetch }: { fetch?: typeof globalThis.fetch }) {
  const [server, setServer] = useState<ServerState>('asking')

  useEffect(() => {
    // Only 204 counts as running. A host that answers unknown addresses with the app's page gives
    // 200, which must not pass for the vault server.
    fetch('/healthz').then(
      ({ status }) => setServer(status === 204 ? 'running' : 'unreachable'),
      () => setServer('unreachable'),
    )
  }, [fetch])

  return (
    <main className="door">
      <section className="door-card door-narrow" aria-label="Orvane Tavra">
        <h1 className="display">Orvane Tavra</h1>
        <p role="status">{SENTENCES[server]}</p>
      </section>
    </main>
  )
}
