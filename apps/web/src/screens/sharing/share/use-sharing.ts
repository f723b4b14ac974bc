import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useEffect, useRef, useState } from 'react'
import type {
  Access,
  AccessChange,
  ChangeProblem,
  FoundRecipient,
  NewShare,
  OnProgress,
  People,
  ShareTarget,
} from '../../../lib/sharing-views.ts'
import { type OnListAccess, useAccessList } from './use-access-list.ts'
import { useRecipient } from './use-recipient.ts'

export interface SharingOptions {
  target: ShareTarget
  onLookUp: (text: string) => Promise<FoundRecipient>
  onListAccess: OnListAccess
  onShare: (share: NewShare) => Promise<AccessChange>
  /** `seen` is everybody whom the person sees in the list of access. */
  onRevoke: (leaving: People, seen: readonly Access[], onProgress: OnProgress) => Promise<AccessChange>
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
  const itemsToConfirm = entry.recipient?.itemsToConfirm() ?? []
  const access = useAccessList(target, onListAccess)
  const [change, setChange] = useState<Change | null>(null)
  const [problem, setProblem] = useState<ChangeProblem | null>(null)
  const [sharedWith, setSharedWith] = useState<readonly string[]>([])
  /** The items as they were when the person confirmed them. When one changes, they are asked again. */
  const [confirmed, setConfirmed] = useState<ReadonlySet<DecryptedItem>>(new Set())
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

  function share(chosen: FoundRecipient) {
    const { userId } = chosen.identity
    function showShared() {
      entry.forget(chosen)
      setSharedWith((others) => [...others.filter((other) => other !== userId), userId])
    }
    const onProgress: OnProgress = (items, allItems) =>
      setChange({ leaving: [], progress: `Deleted previous values in ${items} of ${allItems} items` })
    return run([], () => onShare({ ...chosen, confirmedItems: itemsToConfirm, onProgress }), showShared)
  }

  async function revoke(leaving: People) {
    const onProgress: OnProgress = (items, allItems) =>
      setChange({ leaving, progress: `Checked ${items} of ${allItems} items` })
    const isDone = await run(leaving, () => onRevoke(leaving, access.people ?? [], onProgress))
    if (isDone && isOpen.current) onClose()
  }

  const secrets = {
    itemsToConfirm,
    areConfirmed: itemsToConfirm.every((item) => confirmed.has(item)),
    confirm: (isConfirmed: boolean) => setConfirmed(new Set(isConfirmed ? itemsToConfirm : [])),
  }
  return { entry, access, secrets, change, problem, sharedWith, share, revoke }
}
