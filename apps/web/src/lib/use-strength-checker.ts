import { useEffect, useState } from 'react'
import { strengthCheckerLoader } from './strength-checker-loader.ts'
import { useStore } from './use-store.ts'

/** Whether the password-strength estimator is there, or can't be had. To show a screen that asks starts the load. */
export function useStrengthChecker() {
  const [loader] = useState(() => strengthCheckerLoader())
  useEffect(() => loader.start(), [loader])
  return useStore(loader)
}
