/**
 * Sends the writes of items, one at a time for each owner.
 *
 * A write is in the journal before it is sent, and leaves it once its outcome is known. When the answer is lost or the app
 * ends meanwhile, the journal still has it. Nothing is written for that owner then until somebody has read what the server
 * has. A write is never sent again: the owner sees whether it arrived, and one that arrives later still meets the rule of
 * revisions, by which no text replaces one that its writer hasn't seen.
 */
import type { ItemRecord, WriteResult } from '@orvane-tavra/web-core/records'
import { isRevisionConflict } from '@orvane-tavra/web-core/vault'
import type { MutationJournal } from '../journal/mutation-journal.ts'
import { refuseUnless } from '../refuse-unless.ts'
import type { ItemOperation } from './item-operation.ts'

type RecordedWrite = NonNullable<ReturnType<MutationJournal['pending']>>

export interface ItemWritesOptions {
  mutationJournal: Pick<MutationJournal, 'ready' | 'pending' | 'begin' | 'clear'>
  /** Remembers a record that the server has accepted, so that it can't serve an older one. */
  acknowledgeRecord(ownerId: string, record: ItemRecord): Promise<unknown>
}

export function createItemWrites({ mutationJournal: journal, acknowledgeRecord }: ItemWritesOptions) {
  /** The owners whose write is under way. */
  const writing = new Set<string>()

  /** Whether a write of this owner is under way, or its outcome unknown. */
  function hasOpenWrite(ownerId: string): boolean {
    try {
      return writing.has(ownerId) || journal.pending(ownerId) !== null
    } catch {
      return true
    }
  }

  /** Returns the write whose outcome nobody knows. */
  function lostWrite(ownerId: string): RecordedWrite | null {
    const recorded = journal.pending(ownerId)
    return writing.has(ownerId) ? null : recorded
  }

  /** Forgets a lost write. The caller has read the vault since it was lost. */
  async function settle(ownerId: string, { record, attemptId }: RecordedWrite): Promise<void> {
    try {
      await journal.clear(ownerId, record, attemptId)
    } catch (error) {
      // Another list may have settled it meanwhile.
      if (journal.pending(ownerId)?.attemptId === attemptId) throw error
    }
  }

  /** Returns what stores the records of one operation. They are written in the name of the item that it is about. */
  function writerFor(operation: ItemOperation, action: 'save' | 'remove', itemId?: string) {
    const { view, assertCurrent } = operation
    const { ownerId, api } = view

    return async (record: ItemRecord, expectedRevision: number | null = null): Promise<WriteResult<ItemRecord>> => {
      const assertAllowed = () => operation.assertAllowed(action, itemId ?? record.id, record.vaultId)
      let isSent = false

      async function send() {
        await assertAllowed()
        isSent = true
        const answer = await api.putItem(record, expectedRevision)
        // After a lock, another session may have read the vault already. What it read must not look older now.
        assertCurrent()
        await acknowledgeRecord(ownerId, record)
        return answer
      }

      await assertAllowed()
      refuseUnless(!hasOpenWrite(ownerId))
      writing.add(ownerId)
      try {
        const { attemptId } = await journal.begin(ownerId, record, expectedRevision)
        const answer = await view.writeAlone(send).catch(async (error) => {
          // The journal keeps whatever the server may have stored.
          const isRefused = isRevisionConflict(error) && view.validateSession()
          if (!isSent || isRefused) await journal.clear(ownerId, record, attemptId)
          throw error
        })
        await journal.clear(ownerId, record, attemptId)
        assertCurrent()
        return answer
      } finally {
        writing.delete(ownerId)
      }
    }
  }

  return { hasOpenWrite, lostWrite, settle, writerFor }
}
