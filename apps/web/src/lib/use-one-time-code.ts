import { useMemo } from 'react'
import { liveOneTimeCode, type OneTimeCodeState } from './one-time-code.ts'
import { useStore } from './use-store.ts'

/** The current code of a secret, drawn again each second. */
export function useOneTimeCode(secret: string, label: string): OneTimeCodeState {
  return useStore(useMemo(() => liveOneTimeCode(secret, label), [secret, label]))
}
