/*
 * Draws the search field over a query that the caller holds: typing and clearing both go out
 * through `onQuery`, and the text comes back as `query`. The button beside it clears the query, or
 * opens the command palette while there is none.
 */
import type { RefObject } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { TextInput } from '../../ui/TextInput.tsx'

interface VaultSearchProps {
  fieldRef: RefObject<HTMLInputElement | null>
  query: string
  onQuery: (text: string) => void
  onPalette: () => void
}

export function VaultSearch({ fieldRef, query, onQuery, onPalette }: VaultSearchProps) {
  function clear() {
    onQuery('')
    // React reuses the button element, so without this the focus would stay on what has become the
    // palette's button.
    fieldRef.current?.focus()
  }
  return (
    <search className="input-box search">
      <Icon name="search" />
      <TextInput
        ref={fieldRef}
        type="search"
        aria-label="Search vault"
        placeholder="Search logins, agents, notes"
        value={query}
        onType={onQuery}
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
