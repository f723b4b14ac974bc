import { ShieldEmptyState } from '../pieces/ShieldEmptyState.tsx'

export function NoApps({ onConnect }: { onConnect: () => void }) {
  return (
    <ShieldEmptyState title="No AI apps connected yet" onConnect={onConnect}>
      Connect OpenCode, Codex or Orvane Code and it can use your keys through tavra, within the ticket you issue it.
    </ShieldEmptyState>
  )
}
