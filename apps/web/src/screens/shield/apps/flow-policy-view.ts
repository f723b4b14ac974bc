import type { FlowPolicy, ShieldTicket } from '@orvane-tavra/desktop-bridge'
import { SHIELD_PROVIDERS } from '../pieces/apps-and-providers.ts'

/** Where the data of an app may go. A router passes calls on to anybody, so a strict policy can't name it. */
export function flowPolicyView({ rules }: ShieldTicket, { strict, allowedProviders }: Omit<FlowPolicy, 'revision'>) {
  const offered = SHIELD_PROVIDERS.filter(({ id }) => id !== 'openrouter' && rules[id] === 'allowed')
  const providers = offered.map(({ id, name }) => ({ id, name, ticked: allowedProviders.includes(id) }))
  return {
    strict,
    providers,
    summary:
      strict && !providers.some(({ ticked }) => ticked)
        ? 'Nothing ticked, so every call from this app is blocked.'
        : null,
  }
}
