/*
 * Stands in for the list or the ticket when no app is connected, and leaves it to the parent where
 * its button leads.
 */
import { CONNECTABLE_APP_NAMES } from '../pieces/apps-and-providers.ts'
import { ShieldEmptyState } from '../pieces/ShieldEmptyState.tsx'

export function NoApps({ onConnect }: { onConnect: () => void }) {
  return (
    <ShieldEmptyState
      mark="off"
      title="No AI apps connected yet"
      button={{ label: 'Connect an AI app', onPress: onConnect }}
    >
      Connect {CONNECTABLE_APP_NAMES} and it can use your keys through tavra, within the ticket you issue it.
    </ShieldEmptyState>
  )
}
