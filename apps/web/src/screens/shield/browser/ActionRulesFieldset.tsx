/*
 * Draws a row for each action class: plain text where the class has a single possible rule, a
 * select where there are several. It keeps no state of its own. The chosen rules come in through
 * `rules`, and a change goes out through `onChange` as a whole new object, so the parent has to
 * store it and pass it back before the select shows it.
 */
import { ACTION_CLASSES, type ActionRule, type ActionRules, RULE_CHOICES } from '@orvane-tavra/desktop-bridge'
import { useId } from 'react'
import { Labelled } from '../../../ui/Labelled.tsx'
import { ACTION_LABELS, RULE_LABELS } from './browser-draft.ts'

interface ActionRulesFieldsetProps {
  rules: ActionRules
  onChange: (rules: ActionRules) => void
}

export function ActionRulesFieldset({ rules, onChange }: ActionRulesFieldsetProps) {
  // Joined with the class id, this keeps element ids unique on the page, so a label finds its own
  // select.
  const prefix = useId()
  return (
    <fieldset className="group">
      <legend>What your agent may do</legend>
      <div className="field-row may">
        {ACTION_CLASSES.map((id) => {
          const label = ACTION_LABELS[id]
          const choices = RULE_CHOICES[id]
          // With one choice there is nothing to pick, so the text comes from `RULE_CHOICES` and
          // not from `rules[id]`.
          return choices.length === 1 ? (
            <div key={id} className="field">
              <span className="label">{label}</span>
              <span className="fixed">{RULE_LABELS[choices[0]!]}</span>
            </div>
          ) : (
            <Labelled key={id} id={prefix + id} label={label}>
              <select
                id={prefix + id}
                className="input"
                value={rules[id]}
                onChange={(event) => onChange({ ...rules, [id]: event.target.value as ActionRule })}
              >
                {choices.map((rule) => (
                  <option key={rule} value={rule}>
                    {RULE_LABELS[rule]}
                  </option>
                ))}
              </select>
            </Labelled>
          )
        })}
      </div>
      <p className="note">
        If Tavra can't tell what an action does, it asks you. Payments always ask, and show you the amount Tavra read
        from the page.
      </p>
    </fieldset>
  )
}
