import type { ReactNode } from 'react'

/** Leads to another screen. Screens have no addresses of their own, so the press alone counts. */
export function ScreenLink({ onOpen, children }: { onOpen: () => void; children: ReactNode }) {
  return (
    <a
      className="link-quiet"
      href="/"
      onClick={(event) => {
        event.preventDefault()
        onOpen()
      }}
    >
      {children}
    </a>
  )
}
