/*
 * Asks for some groups of the Recovery Key and goes on only when they match `code`. The parent
 * holds the typed groups, and `matchGroups` compares them anew on each render, which also marks
 * the fields that are right. A press runs through `useAction` and calls `onConfirmed` only if no
 * group is wrong.
 */
import { useId, useState } from 'react'
import { focusOnArrival } from '../../../lib/focus-on-arrival.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { TextInput } from '../../../ui/TextInput.tsx'
import { AuthCard } from '../pieces/AuthCard.tsx'
import { FormMessages } from '../pieces/FormMessages.tsx'
import { StepHeader } from '../pieces/StepHeader.tsx'
import { SubmitButton } from '../pieces/SubmitButton.tsx'
import { useAction } from '../pieces/use-action.ts'
import { GROUPS_TO_CONFIRM, matchGroups } from './key-groups.ts'

interface ConfirmKeyStepProps {
  step?: number
  code: string
  /**
   * One entry per field, in the order of `GROUPS_TO_CONFIRM`: with groups 1, 4, 6 and 8,
   * `typed[2]` is group 6.
   */
  typed: readonly string[]
  /**
   * Gets a whole new list with one entry replaced; the old list isn't changed.
   */
  onType: (typed: string[]) => void
  onBack: () => void
  /** Returns undefined when there is nothing to wait for. */
  onConfirmed: () => Promise<unknown> | undefined
  error?: string
}

export function ConfirmKeyStep(props: ConfirmKeyStepProps) {
  const { step, code, typed, onType, onBack, onConfirmed, error } = props
  const id = useId()
  // Lost when the person goes back, unlike `typed`. On return the groups are still there but the
  // mismatch message is gone until the next press.
  const [tried, setTried] = useState(false)
  const matches = matchGroups(code, typed)
  // The button is enabled once each group has four characters after trimming, right or wrong, so
  // this check is what stops a wrong key.
  const allMatch = !matches.includes(false)
  const { busy, run } = useAction(() => {
    setTried(true)
    // Undefined leaves the form idle, so the groups can be corrected and verified again.
    return allMatch ? onConfirmed() : undefined
  })

  return (
    <AuthCard>
      <StepHeader onBack={onBack} step={step} />
      <header>
        <h1>Confirm your recovery key</h1>
        <p className="quiet">Enter groups 1, 4, 6 and 8 from your recovery key to confirm you've saved it correctly.</p>
      </header>
      <form className="form" onSubmit={run}>
        <div className="key-groups">
          {GROUPS_TO_CONFIRM.map((group, field) => (
            <label key={group} htmlFor={`${id}${group}`} className={matches[field] ? 'field matched' : 'field'}>
              <span className="label">Group {group + 1}</span>
              <span className="input-box">
                <TextInput
                  id={`${id}${group}`}
                  isMono
                  name={`group-${group + 1}`}
                  autoCapitalize="characters"
                  maxLength={4}
                  placeholder="····"
                  ref={field === 0 ? focusOnArrival : undefined}
                  value={typed[field]}
                  onType={(group) => onType(typed.with(field, group))}
                />
                <Icon name="tick" />
              </span>
            </label>
          ))}
        </div>
        <FormMessages texts={[tried && !allMatch && "Those groups don't match. Check your saved key.", error]} />
        <SubmitButton
          label="Verify key"
          busy={busy}
          disabled={typed.some((group) => group.trim().length !== 4)}
          arrow
        />
      </form>
    </AuthCard>
  )
}
