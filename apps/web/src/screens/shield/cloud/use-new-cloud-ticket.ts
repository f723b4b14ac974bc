import { useState } from 'react'
import type { ViewProps } from '../shell/view-props.ts'
import { type CloudDraft, cloudTicketProblem, cloudTicketRequest, EMPTY_CLOUD_DRAFT } from './cloud-draft.ts'

interface NewCloudTicketOptions extends Pick<ViewProps, 'gateway' | 'run'> {
  /** Whether the owner has a ticket to look after. Then the form stays folded until it's wanted. */
  hasLiveTicket: boolean
}

export type NewCloudTicket = ReturnType<typeof useNewCloudTicket>

export function useNewCloudTicket({ gateway, run, hasLiveTicket }: NewCloudTicketOptions) {
  const [draft, setDraft] = useState(EMPTY_CLOUD_DRAFT)
  const [isUnfolded, setUnfolded] = useState(false)
  const [isMaking, setMaking] = useState(false)
  const [isCopied, setCopied] = useState(false)

  return {
    draft,
    problem: cloudTicketProblem(draft),
    isMaking,
    isCopied,
    canFold: hasLiveTicket,
    isOpen: isUnfolded || !hasLiveTicket,
    toggle: () => setUnfolded((last) => !last),

    change(changes: Partial<CloudDraft>) {
      setDraft((last) => ({ ...last, ...changes }))
      setCopied(false)
      // A ticket that becomes live meanwhile mustn't fold away what is being typed.
      setUnfolded(true)
    },

    /** Takes seconds: the relay has to answer. */
    async make() {
      setMaking(true)
      await run(async () => {
        await gateway.createCloudTicket!(cloudTicketRequest(draft))
        setDraft({ ...EMPTY_CLOUD_DRAFT, provider: draft.provider })
        setCopied(true)
        setUnfolded(false)
      })
      setMaking(false)
    },
  }
}
