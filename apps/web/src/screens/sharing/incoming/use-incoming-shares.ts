import { useEffect, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import {
  type IncomingShare,
  listIncomingShares,
  type OpenedShare,
  openShare,
  type Reader,
  readTitle,
} from './incoming-shares.ts'

/** What has become of a share since the panel was opened. Nothing of it is stored. */
export type Decision = { status: 'opening' | 'Declined' } | { status: 'Accepted'; opened: OpenedShare }

export function useIncomingShares({ api, session, ownerIdentity }: Reader) {
  const [shares, setShares] = useState<IncomingShare[] | null>(null)
  const [titles, setTitles] = useState<ReadonlyMap<IncomingShare, string>>(new Map())
  const [decisions, setDecisions] = useState<ReadonlyMap<IncomingShare, Decision>>(new Map())
  const [problem, setProblem] = useState('')

  useEffect(() => {
    let isLeft = false
    async function load() {
      const listed = await listIncomingShares(api)
      if (isLeft) return
      setShares(listed.shares)
      setProblem(listed.problem)
      for (const share of listed.shares) {
        if (share.type === 'vault') continue
        const title = await readTitle({ api, ownerIdentity }, share.id)
        if (isLeft) return
        if (title) setTitles((known) => new Map(known).set(share, title))
      }
    }
    void load()
    return () => {
      isLeft = true
    }
  }, [api, ownerIdentity])

  const decide = (share: IncomingShare, decision: Decision | null) =>
    setDecisions((earlier) => {
      const next = new Map(earlier)
      if (decision) next.set(share, decision)
      else next.delete(share)
      return next
    })

  async function accept(share: IncomingShare) {
    setProblem('')
    decide(share, { status: 'opening' })
    try {
      const opened = await openShare({ api, session, ownerIdentity }, share)
      decide(share, { status: 'Accepted', opened })
    } catch (error) {
      decide(share, null)
      setProblem(sentenceOf(error))
    }
  }

  return {
    problem,
    rows: shares?.map((share) => ({ share, title: titles.get(share), decision: decisions.get(share) })),
    accept,
    decline: (share: IncomingShare) => decide(share, { status: 'Declined' }),
  }
}
