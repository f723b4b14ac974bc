import { type PassportMode, type PassportRow, passportRowKey } from '@orvane-tavra/passport-spec'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { buildPassportSaveRows, passportSaveAction, samePassportRows } from '@orvane-tavra/web-core/agent-console'
import type { PassportVersion } from '@orvane-tavra/web-core/records'
import { useMemo, useState } from 'react'
import { type AgentCalls, messageOf, refusalOf } from '../../../lib/agent-calls.ts'
import type { FeedbackLine } from '../../../ui/use-feedback.ts'
import { type OnUnsavedChange, useUnsaved } from '../../../ui/use-unsaved.ts'
import { endedRules, withoutEnded } from './ended-rules.ts'
import { grantsForAgent } from './installs.ts'
import { passportDraftStore } from './passport-draft.ts'
import {
  type Modes,
  modesOfDraft,
  type PassportLine,
  passportLines,
  pickedOnLine,
  savedModes,
} from './passport-lines.ts'
import { savePassport } from './save-passport.ts'
import { usePassportVersions } from './use-passport-versions.ts'

export interface PassportEditorOptions {
  calls: AgentCalls
  agentId: string
  /** Null while the agent has no install, and so no passport. */
  agentUid: string | null
  items: readonly DecryptedItem[]
  deletedItemIds: readonly string[]
  /** Called after each new version. */
  onSaved: () => void
  onUnsavedChange?: OnUnsavedChange
}

export type PassportEditor = ReturnType<typeof usePassportEditor>

interface Save {
  chosen: Modes
  /** The version that the owner has changed. */
  base: PassportVersion | undefined
  /** Rules to save as "Never", whatever the owner chose. */
  asNever?: readonly PassportRow[]
}

const NO_CHANGES = 'No changes to save.'
const WERE_NOT_LOADED = 'The saved rules hadn’t loaded, so nothing was saved. They are shown now, with your changes.'

/**
 * What the owner changes in a passport before they save it. Their choices stay when the items are read anew, and go only
 * when another device has saved other rules meanwhile.
 */
export function usePassportEditor(options: PassportEditorOptions) {
  const { calls, agentId, agentUid, items, deletedItemIds, onSaved, onUnsavedChange } = options
  const { versions, reading, problem, readAgain, replace } = usePassportVersions(calls, agentUid)
  const [picked, setPicked] = useState<Modes>({})
  const [removedKeys, setRemovedKeys] = useState<readonly string[]>([])
  const [draft, setDraft] = useState(() => passportDraftStore.read(calls.userId, agentId, agentUid))
  const [hasLegacyDraft] = useState(() => passportDraftStore.hasLegacy(agentId))
  /** Set when a save was refused because the access behind these rules has ended. Empty when it isn't known which. */
  const [ended, setEnded] = useState<readonly PassportRow[] | null>(null)
  const [busy, setBusy] = useState(false)
  const [feedback, setFeedback] = useState<FeedbackLine | null>(null)

  const latest = versions.at(-1)
  const logins = useMemo(() => items.filter(({ payload }) => payload.type === 'login'), [items])
  const lines = useMemo(() => passportLines(logins), [logins])
  const known = useMemo(() => savedModes(lines, latest?.rows ?? []), [lines, latest])
  const modes: Modes = useMemo(() => ({ ...known, ...picked }), [known, picked])
  function rowsOf(chosen: Modes) {
    const sources = lines.filter((line) => line.sourceType === 'item' && chosen[line.key])
    return buildPassportSaveRows({ previousRows: latest?.rows, sources, logins, chosen, removedKeys, deletedItemIds })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are all that `rowsOf` reads
  const isChanged = useMemo(
    () => !samePassportRows(latest?.rows, rowsOf(modes)),
    [latest, lines, removedKeys, deletedItemIds, modes],
  )
  const hasChoices = removedKeys.length > 0 || Object.keys(picked).some((key) => picked[key] !== known[key])
  useUnsaved(isChanged && hasChoices, onUnsavedChange)

  /** The saved rules that no line stands for. */
  const otherRules = useMemo(() => {
    const shown = new Set(logins.map(({ record }) => record.id))
    return (latest?.rows ?? []).filter(({ targetType, targetId }) => targetType === 'vault' || !shown.has(targetId))
  }, [latest, logins])

  function forgetDraft() {
    if (agentUid) passportDraftStore.clear(calls.userId, agentId, agentUid)
    setDraft(null)
  }

  /** Returns what to tell the owner. That is nothing where `ended` says it. */
  async function store(uid: string, { chosen, base, asNever = [] }: Save): Promise<string> {
    const rows = withoutEnded(rowsOf(chosen), asNever)
    if (latest && samePassportRows(latest.rows, rows)) {
      forgetDraft()
      return NO_CHANGES
    }
    const answer = await savePassport(calls, uid, rows, base)
    forgetDraft()
    if (!answer.saved) return explainConflict(uid, answer.versions, rows, base)
    if (answer.saved.unchanged) return NO_CHANGES
    return showSaved([...versions, answer.saved], asNever)
  }

  function showSaved(now: readonly PassportVersion[], asNever: readonly PassportRow[] = []): string {
    replace(now)
    setRemovedKeys([])
    // What the owner chose for these rules can be saved next.
    const stillWanted = new Set(asNever.map(({ targetType, targetId }) => `${targetType}:${targetId}`))
    setPicked(only(picked, (key) => stillWanted.has(key)))
    onSaved()
    return `Passport v${now.at(-1)!.version} saved.`
  }

  async function explainConflict(
    uid: string,
    now: readonly PassportVersion[] | null,
    rows: readonly PassportRow[],
    base: PassportVersion | undefined,
  ): Promise<string> {
    if (!now) return 'These rules changed on another device. Reload to see them.'
    // The answer to an earlier try was lost, and the server had saved it.
    if (now.length > versions.length && samePassportRows(now.at(-1)?.rows, rows)) return showSaved(now)
    replace(now)
    if (base && now.at(-1)?.version === base.version) {
      // Without the grants, the owner still learns what happened.
      const grants = await calls.listAgentGrantsWithBindings().catch(() => null)
      const own = grants && grantsForAgent(grants.records, agentId, uid, grants.bindings)
      setEnded(own ? endedRules(rows, base.rows, own, Date.now()) : [])
      return ''
    }
    if (problem && !draft) return WERE_NOT_LOADED
    setPicked({})
    return 'These rules changed on another device. Nothing was saved; the latest rules are shown.'
  }

  /** What was said about the last save would seem to hold for the new choice too. */
  function forgetNews() {
    setFeedback((last) => (last?.kind === 'ok' ? null : last))
  }

  async function save(what: Save) {
    if (!agentUid) return
    setBusy(true)
    setFeedback(null)
    setEnded(null)
    try {
      setFeedback({ kind: 'ok', text: await store(agentUid, what) })
    } catch (error) {
      const isTooOld = refusalOf(error).code === 'reauth_required'
      setFeedback({ kind: 'error', text: isTooOld ? 'Sign in again to widen this passport.' : messageOf(error) })
    } finally {
      setBusy(false)
    }
  }

  return {
    latest,
    previous: versions.at(-2),
    reading,
    problem,
    readAgain,
    lines,
    saved: known,
    modes,
    pick(line: PassportLine, mode: PassportMode | null) {
      setPicked({ ...picked, ...pickedOnLine(line, mode) })
      forgetNews()
    },
    otherRules,
    removedKeys,
    remove(rule: PassportRow) {
      setRemovedKeys([...removedKeys, passportRowKey(rule)])
      forgetNews()
    },
    hasLegacyDraft,
    hasDraft: draft !== null,
    /** Saves the draft as the first version. */
    adoptDraft() {
      if (!draft) return
      const chosen = modesOfDraft(lines, draft)
      setPicked(chosen)
      void save({ chosen, base: undefined })
    },
    /** What the save button says, or null when there is nothing to save. */
    saveLabel: passportSaveAction({
      sourceCount: lines.length,
      removedCount: removedKeys.length,
      hasLatest: latest !== undefined,
      changed: isChanged,
    }),
    isChanged,
    busy,
    feedback,
    save: () => void save({ chosen: modes, base: latest }),
    ended,
    saveEndedAsNever: () => void save({ chosen: modes, base: latest, asNever: ended ?? [] }),
  }
}

const only = (modes: Modes, isWanted: (key: string) => boolean): Modes =>
  Object.fromEntries(Object.entries(modes).filter(([key]) => isWanted(key)))
