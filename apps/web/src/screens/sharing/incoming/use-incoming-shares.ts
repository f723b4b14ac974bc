import { useEffect, useEffectEvent, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import type { IncomingShare, OpenedShare } from '../../../lib/sharing-views.ts'

export interface IncomingSharesActions {
  /** Changes whenever the vault has asked what is shared. The list is then read anew. */
  refreshed?: unknown
  onList: () => Promise<{ shares: IncomingShare[]; problem: string }>
  /** Returns an empty text when the title can't be read. */
  onReadTitle: (itemId: string) => Promise<string>
  onOpen: (share: IncomingShare) => Promise<OpenedShare>
}

/** What the person has decided about a share since the panel was opened. It isn't stored. */
export type Decision = { status: 'opening' | 'Declined' } | { status: 'Accepted'; opened: OpenedShare }

export function useIncomingShares({ refreshed, onList, onReadTitle, onOpen }: IncomingSharesActions) {
  const [shares, setShares] = useState<IncomingShare[] | null>(null)
  const [titles, setTitles] = useState<ReadonlyMap<string, string>>(new Map())
  const [decisions, setDecisions] = useState<ReadonlyMap<string, Decision>>(new Map())
  const [problem, setProblem] = useState('')

  const list = useEffectEvent(onList)
  const readTitle = useEffectEvent(onReadTitle)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a refresh is what has changed
  useEffect(() => {
    let isOvertaken = false
    async function load() {
      const listed = await list()
      if (isOvertaken) return
      // Half a list would take away what the person has opened.
      setShares((known) => (known && listed.problem ? known : listed.shares))
      setProblem(listed.problem)
      for (const share of listed.shares) {
        if (share.type === 'vault') continue
        const title = await readTitle(share.id)
        if (isOvertaken) return
        if (title) setTitles((known) => new Map(known).set(keyOf(share), title))
      }
    }
    load().catch((error) => setProblem(sentenceOf(error)))
    return () => {
      isOvertaken = true
    }
  }, [refreshed])

  const decide = (share: IncomingShare, decision: Decision | null) =>
    setDecisions((earlier) => {
      const next = new Map(earlier)
      if (decision) next.set(keyOf(share), decision)
      else next.delete(keyOf(share))
      return next
    })

  async function accept(share: IncomingShare) {
    setProblem('')
    decide(share, { status: 'opening' })
    try {
      const opened = await onOpen(share)
      decide(share, { status: 'Accepted', opened })
    } catch (error) {
      decide(share, null)
      setProblem(sentenceOf(error))
    }
  }

  return {
    problem,
    rows: shares?.map((share) => {
      const key = keyOf(share)
      return { share, title: titles.get(key), decision: decisions.get(key) }
    }),
    accept,
    decline: (share: IncomingShare) => decide(share, { status: 'Declined' }),
  }
}

/** A share that is signed with another key is another one: nothing has been decided about it. */
const keyOf = ({ type, id, signerKeyId }: IncomingShare) => `${type}:${id}:${signerKeyId}`
