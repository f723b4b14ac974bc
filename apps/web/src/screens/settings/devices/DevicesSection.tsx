/*
 * Frames the device list with a heading and a note, and shows a hint to sign in when no list is
 * given.
 */
import type { ReactNode } from 'react'

export interface DevicesSectionProps {
  /** Given only where the server has accounts. */
  devices?: ReactNode
}

export function DevicesSection({ devices }: DevicesSectionProps) {
  return (
    <section className="group" aria-label="Devices">
      <header>
        <h2>Devices</h2>
        <p className="note">Places where this account is signed in. Sign out anything you don’t recognise.</p>
      </header>
      {devices ?? <p className="card">Sign in to an Orvane Tavra account to see its devices.</p>}
    </section>
  )
}
