import { useEffect, useRef, useState } from 'react'
import {
  type FreshVault,
  giveAccess,
  listAccess,
  nameOfTarget,
  type Owner,
  type People,
  type ShareTarget,
  type StoredPins,
  takeAccess,
} from './access.ts'
import { type ChangeProblem, listOf, whyNotChanged, whyNotRevoked } from './change-problem.ts'
import type { Recipient } from './recipient.ts'
import { useAccessList } from './use-access-list.ts'
import { useRecipient } from './use-recipient.ts'

export interface SharingOptions extends Owner {
  target: ShareTarget
  recipientPins: StoredPins
  onClose: () => void
  /** Refreshes the vault and answers what it holds now. */
  onChanged: () => Promise<FreshVault>
  /** Hears what was done, also after the dialog was left. */
  onShared: (text: string) => void
  /** Hears what went wrong after the dialog was left. */
  onFailed: (text: string) => void
}

/** A change of access that is under way. */
export interface Change {
  /** Who loses access; nobody while something is being shared. */
  leaving: readonly string[]
  progress: string
}

/** One change of access at a time. Each goes on to its end when the dialog is left. */
export function useSharing(options: SharingOptions) {
  const { target, api, session, recipientPins, onClose, onChanged, onShared, onFailed } = options
  const entry = useRecipient(api)
  const access = useAccessList(api, target)
  const [change, setChange] = useState<Change | null>(null)
  const [problem, setProblem] = useState<ChangeProblem | null>(null)
  const [sharedWith, setSharedWith] = useState<readonly string[]>([])
  const isOpen = useRef(false)
  const name = nameOfTarget(target)

  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  /**
   * `work` answers what to say about its success. Answers whether there was any. `attempt` claims nothing: the server may
   * have done it all, and only its answer was lost.
   */
  async function run(
    leaving: readonly string[],
    attempt: string,
    work: () => Promise<string>,
    explain: (error: unknown) => ChangeProblem,
  ) {
    setProblem(null)
    setChange({ leaving, progress: '' })
    let isDone = false
    try {
      onShared(await work())
      isDone = true
    } catch (error) {
      const why = explain(error)
      if (isOpen.current) setProblem(why)
      // A lock ends everything under way, and says so itself.
      else if (session.hasVault(vaultIdOf(target))) onFailed(`${attempt}: ${why.text}`)
    }
    // After a failure too: the recipient's key may be remembered by now, and the next attempt must know.
    await Promise.all([onChanged().catch(() => {}), isOpen.current && access.reload()])
    setChange(null)
    return isDone
  }

  function share(chosen: Recipient) {
    const { userId } = chosen.identity
    async function work() {
      await giveAccess(options, target, chosen, recipientPins)
      entry.forget(chosen)
      setSharedWith((others) => [...others.filter((other) => other !== userId), userId])
      return `${name} shared with ${userId}`
    }
    return run([], `Sharing ${name} with ${userId}`, work, whyNotChanged)
  }

  async function revoke(leaving: People) {
    const seen = access.people ?? []
    const seenUserIds = seen.map(({ userId }) => userId)
    async function work() {
      // What another device has added must get the new key as well.
      const fresh = await onChanged()
      const onProgress = (items: number, allItems: number) =>
        setChange({ leaving, progress: `Checked ${items} of ${allItems} items` })
      await takeAccess(options, target, leaving, { ...fresh, seenUserIds, onProgress })
      const withVault = (await listAccess(api, target).catch(() => seen)).filter(({ hasVault }) => hasVault)
      return outcomeOf(leaving, new Set(withVault.map(({ userId }) => userId)), name)
    }
    const explain = (error: unknown) => whyNotRevoked(error, api.userId, leaving, seenUserIds)
    const isDone = await run(leaving, `Revoking access for ${listOf(leaving)}`, work, explain)
    if (isDone && isOpen.current) onClose()
  }

  return { entry, access, change, problem, sharedWith, share, revoke }
}

/** An item that is taken back from somebody stays open to them while its whole vault is shared with them. */
function outcomeOf(leaving: People, withVault: ReadonlySet<string>, name: string): string {
  const gone = leaving.filter((userId) => !withVault.has(userId))
  const staying = leaving.filter((userId) => withVault.has(userId))
  const outcomes: string[] = []
  if (gone.length > 0) outcomes.push(`${listOf(gone)} can no longer open ${name}`)
  if (staying.length > 0)
    outcomes.push(`${listOf(staying)} can still open ${name}: the whole vault is shared with them`)
  return outcomes.join('. ')
}

function vaultIdOf(target: ShareTarget): string {
  return target.type === 'vault' ? target.vault.id : target.item.record.vaultId
}
