import type { AgentCredentialRecord } from '@orvane-tavra/agent-broker'
import type { DecryptedItem } from '@orvane-tavra/web-core'
import type { VaultRecord } from '@orvane-tavra/web-core/records'
import { useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { AgentCalls } from '../../../lib/agent-calls.ts'
import { readStored, writeStored } from '../../../lib/browser-storage.ts'
import type { AgentActions } from '../console/agent-data.ts'
import { grantOnTerms } from '../grants/grant-terms.ts'
import { passportRefusal } from '../grants/passport-refusal.ts'
import { agentName } from '../identities/agent-names.ts'
import { agentCanConnect } from '../identities/agent-presets.ts'
import {
  type AccessForm,
  EMPTIED,
  itemValue,
  NEW_FORM,
  readAccessForm,
  targetOptions,
  vaultValue,
  whatIsMissing,
} from './access-form.ts'

/** Under this key an item's page leaves the id of the item that its owner wants to share with an agent. */
const GIVE_KEY = 'ot.agents.give'

interface GiveAccessParts {
  items: readonly DecryptedItem[]
  personalVault: Pick<VaultRecord, 'id'> | null
  /** The tokens that work. */
  activeTokens: readonly AgentCredentialRecord[]
  calls: Pick<AgentCalls, 'userId' | 'putAgentGrant' | 'listAgentGrantsWithBindings'>
  actions: AgentActions
}

export type GiveAccess = ReturnType<typeof useGiveAccess>

/** The form with which the owner gives an agent access. Closing it keeps what was filled in. */
export function useGiveAccess({ items, personalVault, activeTokens, calls, actions }: GiveAccessParts) {
  const vaultId = personalVault?.id
  const options = useMemo(() => targetOptions(items, vaultId ? { id: vaultId } : null), [items, vaultId])
  const [sharedItemId] = useState(() => readStored('session', GIVE_KEY))
  const [isOpen, setIsOpen] = useState(Boolean(sharedItemId))
  const [form, setForm] = useState<AccessForm>(() => {
    const wholeVault = vaultId ? vaultValue(vaultId) : ''
    return { ...NEW_FORM, target: sharedItemId ? itemValue(sharedItemId) : wholeVault }
  })
  const heading = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    writeStored('session', GIVE_KEY, null)
    // On a phone the form begins below the screen, and whoever comes from an item looks for it.
    heading.current?.focus()
    heading.current?.scrollIntoView()
  }, [])

  const change = (fields: Partial<AccessForm>) => setForm((last) => ({ ...last, ...fields }))
  // Kept from then on: a list that changes its order must not change what the owner gives access to.
  if (!form.target && options[0]) change({ target: options[0].value })

  // Whoever is connected can evidently connect.
  const canConnect = (id: string) => agentCanConnect(id) || activeTokens.some(({ agentId }) => agentId === id)
  const choice = readAccessForm(form, options, items, canConnect)
  const isSaving = actions.busy === 'create'
  const missing = whatIsMissing(form, choice)
  const canSubmit = !isSaving && !missing

  async function submit() {
    const { option, agentId, limits } = choice
    if (!canSubmit || !option) return
    const save = async () => {
      const subject = { ownerUserId: calls.userId, agentId, target: option.target, operations: [...form.operations] }
      const grant = grantOnTerms(form, limits, subject)
      await calls.putAgentGrant(grant, null)
      change(EMPTIED)
      setIsOpen(false)
      return passportRefusal(calls, grant.id)
    }
    await actions.run('create', save, (refusal) => `Grant saved for ${agentName(agentId)}.${refusal}`)
  }

  return {
    isOpen,
    heading,
    open() {
      flushSync(() => setIsOpen(true))
      // The button may stand far below the form.
      heading.current?.focus()
    },
    close: () => setIsOpen(false),
    /** Whether leaving the page would lose something that the owner has typed. */
    isUnsaved: isOpen && [form.purpose, form.spendPerUse, form.dailySpendLimit, form.hostsText].some(Boolean),
    form,
    change,
    options,
    canConnect,
    choice,
    isSaving,
    missing,
    canSubmit,
    submit,
  }
}
