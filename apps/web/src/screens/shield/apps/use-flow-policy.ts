import type { FlowPolicy, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { useEffect, useEffectEvent, useState } from 'react'
import { sentenceOf } from '../../../lib/sentence-of.ts'
import { NOT_DONE } from '../shell/notice.ts'
import type { ViewProps } from '../shell/view-props.ts'
import { flowPolicyView } from './flow-policy-view.ts'

type Rules = Omit<FlowPolicy, 'revision'>

/** By the ids of tickets. */
type Policies = Readonly<Record<string, FlowPolicy>>

interface FlowPolicyOptions extends Pick<ViewProps, 'gateway' | 'run' | 'report'> {
  ticket: ShieldTicket | undefined
  /** Whether the app's access goes on. Nobody can ask about the others. */
  isLive: boolean
}

/** Where the data of the app shown may go, and how the owner changes that. Null while it isn't known. */
export function useFlowPolicy({ ticket, isLive, gateway, run, report }: FlowPolicyOptions) {
  const [policies, setPolicies] = useState<Policies>({})
  /** Shown while it is being saved, so that a box doesn't change back and forth. */
  const [saving, setSaving] = useState<{ id: string; rules: Rules } | null>(null)
  const id = isLive ? ticket?.id : undefined

  const forget = useEffectEvent((ticketId: string, error: unknown) => {
    setPolicies(({ [ticketId]: _gone, ...others }) => others)
    report({ type: 'actionFailed', message: sentenceOf(error, NOT_DONE) })
  })

  useEffect(() => {
    if (!id) return
    let isShown = true
    gateway.flowPolicy(id).then(
      (policy) => setPolicies((last) => withNewest(last, id, policy)),
      (error) => isShown && forget(id, error),
    )
    return () => {
      isShown = false
    }
  }, [gateway, id])

  const policy = id ? policies[id] : undefined
  if (!ticket || !id || !policy) return null
  const view = flowPolicyView(ticket, saving?.id === id ? saving.rules : policy)
  const ticked = policy.allowedProviders.filter((provider) => view.providers.some(({ id }) => id === provider))

  async function save(next: Rules) {
    setSaving({ id: id!, rules: next })
    await run(async () => {
      const saved = await gateway.setFlowPolicy(id!, next)
      setPolicies((last) => withNewest(last, id!, saved))
    })
    setSaving(null)
  }

  return {
    ...view,
    isSaving: saving !== null,
    setStrict: (strict: boolean) => void save({ strict, allowedProviders: ticked }),
    tick(provider: string, isTicked: boolean) {
      const others = ticked.filter((other) => other !== provider)
      void save({ strict: true, allowedProviders: isTicked ? [...others, provider] : others })
    },
  }
}

/** Answers may come in another order than they were asked for. */
const withNewest = (policies: Policies, id: string, policy: FlowPolicy): Policies =>
  policy.revision >= (policies[id]?.revision ?? -1) ? { ...policies, [id]: policy } : policies
