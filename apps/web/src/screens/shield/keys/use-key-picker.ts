import type { DecryptedItem } from '@orvane-tavra/web-core'
import { useMemo, useState } from 'react'
import type { ProviderKeys } from '../model/shield-snapshot.ts'
import type { ShieldProvider } from '../pieces/apps-and-providers.ts'
import { vaultKeysByProvider } from '../pieces/vault-keys.ts'
import { defaultKeyChoice, type KeyChoice, keyChoiceReady } from './key-choice.ts'
import { providerInEffect } from './provider-choice.ts'

interface KeyPickerOptions {
  offered: readonly ShieldProvider[]
  /** The id of the provider to begin with, where the owner has named one. */
  opensOn?: string
  items: readonly DecryptedItem[]
  providerKeys: ProviderKeys | null
  canPaste: boolean
}

export type KeyPicker = ReturnType<typeof useKeyPicker>

/** The provider and the key that the owner is choosing. Until they have, both follow what Shield uses now. */
export function useKeyPicker({ offered, opensOn, items, providerKeys, canPaste }: KeyPickerOptions) {
  const [chosen, setChosen] = useState<{ provider: string | null; choice: KeyChoice | null }>({
    provider: opensOn ?? null,
    choice: null,
  })
  const keys = useMemo(() => vaultKeysByProvider(items), [items])
  const provider = providerInEffect({ offered, chosen: chosen.provider, keys, providerKeys })
  const candidates = keys[provider.id]
  const choice = chosen.choice ?? defaultKeyChoice(candidates, providerKeys?.[provider.id], canPaste)
  return {
    offered,
    provider,
    candidates,
    choice,
    canPaste,
    isReady: keyChoiceReady(choice, canPaste),
    setProvider: (id: string) => setChosen({ provider: id, choice: null }),
    // From here on the provider stays too, or a pasted key could end up with another one.
    setChoice: (next: KeyChoice) => setChosen({ provider: provider.id, choice: next }),
    /** Forgets everything chosen, and a pasted key with it. */
    reset: () => setChosen(NOTHING),
  }
}

const NOTHING = { provider: null, choice: null }
