import { useEffect, useRef, useState } from 'react'
import type { Access, AccessChange, ChangeProblem, People, Recipient, ShareTarget } from '../../../lib/sharing-views.ts'
import { type OnListAccess, useAccessList } from './use-access-list.ts'
import { useRecipient } from './use-recipient.ts'

export interface SharingOptions {
  target: ShareTarget
  onLookUp: (text: string) => Promise<Recipient>
  onListAccess: OnListAccess
  onShare: (recipient: Recipient) => Promise<AccessChange>
  /** `seen` is everybody whom the person sees in the list of access. */
  onRevoke: (
    leaving: People,
    seen: readonly Access[],
    onProgress: (items: number, allItems: number) => void,
  ) => Promise<AccessChange>
  onClose: () => void
}

/** A change of access that is under way. */
export interface Change {
  /** Who loses access; nobody while something is being shared. */
  leaving: readonly string[]
  progress: string
}

/** One change of access at a time. */
export function useSharing({ target, onLookUp, onListAccess, onShare, onRevoke, onClose }: SharingOptions) {
  const entry = useRecipient(onLookUp)
  const access = useAccessList(target, onListAccess)
  const [change, setChange] = useState<Change | null>(null)
  const [problem, setProblem] = useState<ChangeProblem | null>(null)
  const [sharedWith, setSharedWith] = useState<readonly string[]>([])
  const isOpen = useRef(false)

  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  /** Makes a change of access. Returns whether it succeeded, once the vault and the list of people are up to date. */
  async function run(leaving: readonly string[], request: () => Promise<AccessChange>, onSuccess = () => {}) {
    setProblem(null)
    setChange({ leaving, progress: '' })
    const outcome = await request().catch(() => null)
    // The request fails only when the vault is locked, which has closed this dialog too.
    if (!outcome) return false
    const isDone = outcome.problem === null
    if (isDone) onSuccess()
    else setProblem(outcome.problem)
    await Promise.all([outcome.refreshed, isOpen.current && access.reload()])
    setChange(null)
    return isDone
  }

  function share(chosen: Recipient) {
    const { userId } = chosen.identity
    function showShared() {
      entry.forget(chosen)
      setSharedWith((others) => [...others.filter((other) => other !== userId), userId])
    }
    return run([], () => onShare(chosen), showShared)
  }

  async function revoke(leaving: People) {
    const onProgress = (items: number, allItems: number) =>
      setChange({ leaving, progress: `Checked ${items} of ${allItems} items` })
    const isDone = await run(leaving, () => onRevoke(leaving, access.people ?? [], onProgress))
    if (isDone && isOpen.current) onClose()
  }

  return { entry, access, change, problem, sharedWith, share, revoke }
}
