import type { RefObject } from 'react'
import { Icon } from '../../ui/Icon.tsx'

interface VaultSearchProps {
  fieldRef: RefObject<HTMLInputElement | null>
  query: string
  onQuery: (text: string) => void
  onPalette: () => void
}

export function VaultSearch({ fieldRef, query, onQuery, onPalette }: VaultSearchProps) {
  function clear() {
    onQuery('')
    fieldRef.current?.focus()
  }
  return (
    <search className="input-box search">
      <Icon name="search" />
      <input
        ref={fieldRef}
        className="input"
        type="search"
        aria-label="Search vault"
        placeholder="Search logins, agents, notes"
        autoComplete="off"
        spellCheck={false}
        value={query}
        onChange={(event) => onQuery(event.target.value)}
      />
      {query ? (
        <button type="button" className="button button-quiet" aria-label="Clear search" onClick={clear}>
          <Icon name="close" />
        </button>
      ) : (
        <button type="button" className="button button-quiet" aria-label="Open command palette" onClick={onPalette}>
          Ctrl K
        </button>
      )}
    </search>
  )
}
