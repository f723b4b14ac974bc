/*
 * Shows the passport rules of one install and lets the user change, remove and save them. All
 * state comes from the editor object: lines and removals are drawn from it, clicks go back to it
 * through calls such as pick, remove and save, and the next render shows the outcome. Rules and
 * the save bar stay away while the saved rules are being read, so nothing can be saved over rules
 * that haven't arrived. Saving and its answers stand in the bar below, and the last saved version
 * is compared with the one before it at the end.
 */
import { AgentId } from '@orvane-tavra/local-agents/agent-ids'
import { type PassportRow, passportRowKey } from '@orvane-tavra/passport-spec'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import { describePassportChanges } from '@orvane-tavra/web-core/agent-console'
import { useMemo } from 'react'
import { Feedback } from '../../../ui/Feedback.tsx'
import { useKeptFocus } from '../../../ui/use-kept-focus.ts'
import { useLongList } from '../../../ui/use-long-list.tsx'
import { agentName } from '../identities/agent-names.ts'
import { isHostedOnly } from '../identities/agent-presets.ts'
import type { AgentTargets } from '../targets/agent-targets.tsx'
import { PASSPORT_MODE_LABELS } from './mode-labels.ts'
import { RuleLine } from './RuleLine.tsx'
import type { PassportEditor as Editor } from './use-passport-editor.ts'

interface PassportEditorProps {
  editor: Editor
  agentId: string
  items: readonly DecryptedItem[]
  targets: AgentTargets
}

/** The rules of an install's passport, and the button that saves them as the next version. */
export function PassportEditor({ editor, agentId, items, targets }: PassportEditorProps) {
  // Here latest and previous are saved versions, while the lines and modes in the editor may hold
  // unsaved picks. The version tag and the list of changes therefore don't move until a save has
  // gone through.
  const { latest, previous, reading, busy } = editor
  return (
    <section className="stack" {...useKeptFocus<HTMLElement>()}>
      <div className="group">
        <header>
          <div className="line">
            <h2>Passport rules</h2>
            <span className="tag">{latest ? `v${latest.version}` : 'Not saved'}</span>
          </div>
          <p className="note">
            {!isHostedOnly(agentId) && 'Allowed fills without asking. '}
            Ask needs approval every time. Never always wins. A login without a rule follows the access that you gave.
            {agentId === AgentId.CLAUDE && ' Claude on the web always asks first.'}
          </p>
        </header>
        {editor.hasLegacyDraft && (
          <p className="banner" role="status">
            <span>A draft from before installs were tracked can’t be used here.</span>
          </p>
        )}
        {editor.hasDraft && (
          <div className="banner">
            <span role="status">You set rules before {agentName(agentId)} connected.</span>
            <button type="button" className="button" disabled={busy} onClick={editor.adoptDraft}>
              Save the rules you set earlier
            </button>
          </div>
        )}
        {editor.problem && (
          <div className="banner banner-danger">
            <span role="alert">{editor.problem} The rules below aren’t the saved ones.</span>
            <button type="button" className="button" disabled={busy} onClick={editor.readAgain}>
              Try again
            </button>
          </div>
        )}
        {reading ? <p role="status">Loading passport rules…</p> : <Rules editor={editor} agentId={agentId} />}
      </div>
      {editor.otherRules.length > 0 && <OtherRules editor={editor} targets={targets} />}
      {!reading && <SaveBar editor={editor} targets={targets} />}
      {latest && <LatestChanges version={latest.version} before={previous?.rows} after={latest.rows} items={items} />}
    </section>
  )
}

function Rules({ editor, agentId }: Pick<PassportEditorProps, 'editor' | 'agentId'>) {
  // The hook has to run before the early return, because React needs the same hooks in the same
  // order on each render, also when the lines go from none to some.
  const { shown, showMore } = useLongList(editor.lines, 50)
  if (editor.lines.length === 0) return null
  return (
    <>
      <fieldset className="card card-lines" disabled={editor.busy} aria-label="Rules">
        {shown.map((line) => (
          <RuleLine
            key={line.key}
            line={line}
            saved={editor.saved}
            modes={editor.modes}
            agentId={agentId}
            onPick={(mode) => editor.pick(line, mode)}
          />
        ))}
      </fieldset>
      {showMore}
    </>
  )
}

/**
 * Lists the saved rules that the editor keeps apart from its lines. They can't be given another
 * mode here; an allowed one can only be marked for removal, which takes effect with the next save.
 */
function OtherRules({ editor, targets }: Pick<PassportEditorProps, 'editor' | 'targets'>) {
  const { shown, showMore } = useLongList(editor.otherRules)
  return (
    <div className="group">
      <h2>Other saved rules</h2>
      <ul className="card card-lines">
        {shown.map((rule) => {
          // The same key serves React and the lookup in removedKeys, so both must be made by
          // passportRowKey.
          const key = passportRowKey(rule)
          const label = targets.label(targetOf(rule))
          const isAllowed = rule.mode === 'allowed'
          // Marking a rule changes its text to "Will be removed" and takes its button away, but
          // the row stays in the list. Rules with mode ask or never have no button and keep their
          // "Saved" text.
          const isRemoved = isAllowed && editor.removedKeys.includes(key)
          return (
            <li key={key} className="line">
              <span className="row-text">
                <b>{label}</b>
                <small>{isRemoved ? 'Will be removed' : `Saved ${PASSPORT_MODE_LABELS[rule.mode]} rule`}</small>
              </span>
              {isAllowed && !isRemoved && (
                <button
                  type="button"
                  className="button"
                  aria-label={`Remove ${label}`}
                  disabled={editor.busy}
                  onClick={() => editor.remove(rule)}
                >
                  Remove
                </button>
              )}
            </li>
          )
        })}
      </ul>
      {showMore}
    </div>
  )
}

/**
 * Turns the flat fields of a row into the pair of type and id that the labels are looked up by.
 */
const targetOf = ({ targetType: type, targetId: id }: PassportRow) => ({ type, id })

/** Stays in sight below a long list, together with the answer to the last save. */
function SaveBar({ editor, targets }: Pick<PassportEditorProps, 'editor' | 'targets'>) {
  // The value of ended has three cases. Without a list there is no banner. An empty list still
  // counts as true, so the banner appears, speaks of "some of them" and has no button, as there is
  // no rule to change. A list with rules names them and offers to save them as Never. A missing
  // saveLabel replaces the save button with the hint to add a login.
  const { saveLabel, busy, ended } = editor
  return (
    <div className="line page-end save-bar">
      {ended && (
        <div className="banner banner-warn">
          <span role="alert">
            Nothing was saved. These rules are still the latest, but the access behind{' '}
            {ended.length ? <b>{namesOf(ended, targets)}</b> : 'some of them'} has ended. Save{' '}
            {ended.length === 1 ? 'that rule' : 'those rules'} as Never first.
            {ended.some(({ targetType }) => targetType === 'vault') &&
              ' A rule for the entire vault is removed instead.'}
          </span>
          {ended.length > 0 && (
            <button type="button" className="button" disabled={busy} onClick={editor.saveEndedAsNever}>
              Save as Never
            </button>
          )}
        </div>
      )}
      <Feedback feedback={editor.feedback} />
      {saveLabel ? (
        <button
          type="button"
          className="button button-main"
          disabled={busy || !editor.isChanged}
          aria-busy={busy}
          onClick={editor.save}
        >
          {busy ? 'Saving…' : saveLabel}
        </button>
      ) : (
        <p className="note">Add a login to set passport rules.</p>
      )}
    </div>
  )
}

/**
 * Keeps the warning short when many rules have ended at once.
 */
const MOST_NAMES = 3

function namesOf(rules: readonly PassportRow[], targets: AgentTargets): string {
  const names = rules.slice(0, MOST_NAMES).map((rule) => targets.label(targetOf(rule)))
  // Counts what the slice left out. With five rules the text is "A, B, C and 2 more"; with three
  // or fewer the rest is 0 and only the names appear.
  const rest = rules.length - names.length
  return `${names.join(', ')}${rest > 0 ? ` and ${rest} more` : ''}`
}

interface LatestChangesProps {
  version: number
  /**
   * Missing for the first version, which has nothing before it to be compared with.
   */
  before?: readonly PassportRow[]
  after: readonly PassportRow[]
  items: readonly DecryptedItem[]
}

/**
 * Compares two saved versions, never the unsaved picks. A change without a from is shown as "Not
 * set", one without a to as "Removed", so a new rule reads "Not set → " and its mode. The list key
 * is made of target type and id, which needs at most one change for a target.
 */
function LatestChanges({ version, before, after, items }: LatestChangesProps) {
  // Picking a rule draws the editor again, and the comparison is reused then as long as both row
  // lists and the items are the same arrays. A caller that builds a new array on each render would
  // undo that.
  const changes = useMemo(() => describePassportChanges(before, after, items), [before, after, items])
  const { shown, showMore } = useLongList(changes, 50)
  return (
    <div className="group">
      <h2>What changed in v{version}</h2>
      {changes.length === 0 && <p className="note">No access modes changed.</p>}
      <ul>
        {shown.map(({ targetType, targetId, title, from, to }) => (
          <li key={`${targetType}:${targetId}`}>
            <b>{title}</b>{' '}
            <span className="quiet">
              {from ?? 'Not set'} → {to ?? 'Removed'}
            </span>
          </li>
        ))}
      </ul>
      {showMore}
    </div>
  )
}
