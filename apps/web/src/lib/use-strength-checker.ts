import { useEffect, useState } from 'react'
import { strengthCheckerLoader } from './strength-checker-loader.ts'
import { useStore } from './use-store.ts'

/** Whether the password-strength estimator is loaded, or can't be. A screen that uses this hook starts the load. */
export function useStrengthChecker() {
  const [loader] = useState(() => strengthCheckerLoader())
  useEffect(() => loader.start(), [loader])
  return useStore(loader)
}
