import type { ReactNode } from 'react'

/** Opens another screen. Screens have no addresses of their own, so a press only calls `onOpen`. */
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
