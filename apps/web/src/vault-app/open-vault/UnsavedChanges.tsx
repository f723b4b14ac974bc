/*
 * Guards two ways out of unsaved work: useAskBeforeUnload covers leaving the page, and a dialog
 * covers a move within the vault for as long as `leavingFor` holds the place that was wanted.
 */
import { PANELS } from '../../lib/places.ts'
import { LeaveQuestion, type LeaveWords, RECOVERY_CODES_SHOWN } from '../../ui/LeaveQuestion.tsx'
import { useAskBeforeUnload } from '../../ui/use-ask-before-unload.ts'
import { type App, updateOpen } from '../app.ts'
import { dropText, openTextId } from '../items/kept-text.ts'
import type { OpenVault } from '../state.ts'
import { leaveUnsaved } from './selection.ts'

const ITEM: LeaveWords = {
  title: 'Leave without saving?',
  description: 'What you changed in this item will be lost.',
  stay: 'Keep editing',
  leave: 'Discard changes',
}

const AGENTS: LeaveWords = { ...ITEM, description: 'What you changed here will be lost.' }

const IMPORT: LeaveWords = {
  title: 'Leave while your import runs?',
  description: 'It goes on as long as this page stays open. A message tells you when it has ended.',
  stay: 'Stay here',
  leave: 'Leave',
}

const WORDS = new Map<string | null, LeaveWords>([
  [PANELS.agents, AGENTS],
  [PANELS.import, IMPORT],
  [PANELS.account, RECOVERY_CODES_SHOWN],
])

/** Asks before somebody leaves what they would lose, for another place in the vault or for another page. */
export function UnsavedChanges({ app, open }: { app: App; open: OpenVault }) {
  const { isUnsaved, isAddingItems, leavingFor, panel } = open
  // An import ends with the page, so it counts even when nothing is marked as unsaved.
  useAskBeforeUnload(isUnsaved || isAddingItems)

  if (!leavingFor) return null
  // Chosen by the panel that is being left. An item's id has no row, so it gets the words for an
  // item.
  const words = WORDS.get(panel) ?? ITEM
  function leave() {
    // leaveUnsaved changes only the state, so the kept text has to be dropped here.
    dropText(app, openTextId(open))
    leaveUnsaved(app)
  }
  return <LeaveQuestion {...words} onStay={() => updateOpen(app, { leavingFor: null })} onLeave={leave} />
}
