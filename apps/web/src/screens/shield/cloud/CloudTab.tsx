/*
 * Turns the owner's cloud tickets into cards, with the form for a new one above them. Each ticket
 * becomes a display row through cloudTicketRow, and whether a row is live decides both the order
 * of the cards and whether the form may fold. The state of the form is held here by
 * useNewCloudTicket and passed down, so the parts below only draw it and call back. Without a list
 * of tickets an unlock prompt takes the place of the form.
 */
import { useState } from 'react'
import { LockedBanner } from '../pieces/LockedBanner.tsx'
import { ShieldHead } from '../pieces/ShieldHead.tsx'
import { UnlockFirst } from '../pieces/UnlockFirst.tsx'
import type { ViewProps } from '../shell/view-props.ts'
import { CloudTicketCard } from './CloudTicketCard.tsx'
import { type CloudTicketRow, cloudTicketRow } from './cloud-ticket-row.ts'
import { NewCloudTicketForm } from './NewCloudTicketForm.tsx'
import { useNewCloudTicket } from './use-new-cloud-ticket.ts'

/** Tickets with which agents elsewhere use the owner's keys through this computer. */
export function CloudTab(props: Pick<ViewProps, 'data' | 'cloud' | 'gateway' | 'run' | 'now' | 'unlock'>) {
  const { data, cloud, gateway, run, now, unlock } = props
  const [isRevoking, setRevoking] = useState(false)
  const locked = data.status?.locked === true
  const activity = cloud.activity ?? []
  // Stays undefined while the list isn't known, which the markup tells apart from an empty list.
  // Live tickets come first: for a live and an ended one the comparison gives 0 - 1 = -1. The sort
  // is stable, so the order within each group is kept.
  const rows = cloud.apps
    ?.map((ticket) => cloudTicketRow(ticket, { activity, now, locked }))
    .toSorted((one, other) => Number(isLive(other)) - Number(isLive(one)))
  const newTicket = useNewCloudTicket({ gateway, run, hasLiveTicket: rows?.some(isLive) === true })

  async function revoke(id: string) {
    // One flag serves all cards, so no second revoke can be started from another card while this
    // one runs.
    setRevoking(true)
    await run(() => gateway.revoke(id))
    setRevoking(false)
  }

  return (
    <section className="group">
      <ShieldHead
        title="Cloud"
        subtitle="Let an agent that runs somewhere else use your key, with limits. Your key never leaves this PC. The cloud agent only gets metered, capped use of it, and only while tavra is running and unlocked."
      />
      {rows && locked && (
        <LockedBanner unlock={unlock}>
          {rows.some(isLive)
            ? 'Your cloud tickets are paused until you unlock it.'
            : 'Unlock it to make a cloud ticket.'}
        </LockedBanner>
      )}
      {rows ? (
        <NewCloudTicketForm ticket={newTicket} />
      ) : (
        <UnlockFirst title="Unlock Tavra to see your cloud tickets" unlock={unlock} />
      )}
      {rows?.length === 0 && (
        <p>
          <b>No cloud tickets yet</b>
          <br />
          <span className="quiet">
            Make one above and paste it into your cloud agent. You can revoke it any time, and Stop all agents ends it
            at once.
          </span>
        </p>
      )}
      {rows?.map((ticket) => (
        <CloudTicketCard key={ticket.id} ticket={ticket} busy={isRevoking} onRevoke={() => void revoke(ticket.id)} />
      ))}
    </section>
  )
}

/**
 * A locked ticket still counts as live, because the lock isn't part of the state. The banner
 * relies on this to call such tickets paused.
 */
const isLive = ({ state }: CloudTicketRow) => state === 'live'
