import type { Ref } from 'react'

interface CopiedTicketProps {
  /** What the owner does with the ticket now. */
  next: string
  ref?: Ref<HTMLParagraphElement>
}

/** The ticket of an agent elsewhere is on the clipboard, and is shown nowhere. */
export function CopiedTicket({ next, ref }: CopiedTicketProps) {
  return (
    <p ref={ref} className="banner banner-accent" role="status">
      <span>
        <b>Copied.</b> {next} It is shown once, and the clipboard clears in 30 seconds.
      </span>
    </p>
  )
}
