import type { ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { FeedbackLine } from '../../../ui/use-feedback.ts'
import { shieldAppName } from '../pieces/apps-and-providers.ts'
import { NOT_DONE } from '../shell/notice.ts'
import type { ViewProps } from '../shell/view-props.ts'
import type { TicketAction } from './ticket-buttons.ts'
import { draftOf, type TicketChanges, ticketUpdate, withMore } from './ticket-changes.ts'

export type TicketEditorOptions = Pick<ViewProps, 'data' | 'now' | 'gateway' | 'run' | 'ticketId' | 'setTicketId'>

/** What the owner changes about the tickets before they save them. All of it is kept by app: a renewed ticket has a new id. */
export function useTicketEditor({ data, now, gateway, run, ticketId, setTicketId }: TicketEditorOptions) {
  const ticket = useTicketShown(data.apps ?? [], ticketId)
  const [allChanges, setAllChanges] = useState<Readonly<Record<string, TicketChanges>>>({})
  const [busy, setBusy] = useState<TicketAction | null>(null)
  const [result, setResult] = useState<{ app: string; action: TicketAction; line: FeedbackLine } | null>(null)
  if (!ticket) return null

  const { id, app } = ticket
  const changes = allChanges[app] ?? NO_CHANGES
  const draft = draftOf(ticket, changes, now)

  /** Both say themselves how they ended, beside their button. */
  async function act(action: TicketAction, work: () => Promise<unknown>, done: string): Promise<boolean> {
    let refusal = ''
    setBusy(action)
    setResult(null)
    await run(() =>
      work().catch((error) => {
        refusal = sentenceOf(error, NOT_DONE)
      }),
    )
    setResult({ app, action, line: refusal ? { kind: 'error', text: refusal } : { kind: 'ok', text: done } })
    setBusy(null)
    return refusal === ''
  }

  return {
    ticket,
    draft,
    busy,
    change(next: TicketChanges) {
      setAllChanges((last) => ({ ...last, [app]: withMore(last[app], next) }))
      if (result?.action === 'save') setResult(null)
    },
    async save() {
      const isSaved = await act('save', () => gateway.updateTicket(id, ticketUpdate(draft, changes)), 'Ticket updated.')
      // What the owner has changed since isn't saved yet.
      if (isSaved) setAllChanges((last) => (last[app] === changes ? { ...last, [app]: NO_CHANGES } : last))
    },
    renew: () =>
      act(
        'renew',
        async () => {
          const renewed = await gateway.renew(id)
          // The owner may have gone on to another app's ticket.
          setTicketId((shown) => (shown === null || shown === id ? renewed.id : shown))
        },
        `${shieldAppName(app)} renewed for 7 days. If it's open, start it again.`,
      ),
    resultOf(action: TicketAction): FeedbackLine | null {
      if (result?.app !== app || result.action !== action) return null
      // What was changed during the save isn't saved.
      const isOutdated = action === 'save' && result.line.kind === 'ok' && changes !== NO_CHANGES
      return isOutdated ? null : result.line
    },
  }
}

const NO_CHANGES: TicketChanges = {}

/**
 * A renewal gives an app's ticket another id, and so does connecting the app again. While the list doesn't have the id that
 * was asked for, the app shown before stays.
 */
function useTicketShown(tickets: readonly ShieldTicket[], id: string | null): ShieldTicket | undefined {
  const [lastApp, setLastApp] = useState<string | null>(null)
  const ticket = tickets.find((one) => one.id === id) ?? tickets.find(({ app }) => app === lastApp) ?? tickets[0]
  if (ticket && ticket.app !== lastApp) setLastApp(ticket.app)
  return ticket
}
