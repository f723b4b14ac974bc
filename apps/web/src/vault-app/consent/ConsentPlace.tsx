import { useState } from 'react'
import { ConsentPage } from '../../screens/consent/ConsentPage.tsx'
import type { App } from '../app.ts'
import { consentCalls } from './consent-requests.ts'

/** The page to which an AI client sends the owner, to be connected. */
export function ConsentPlace({ app }: { app: App }) {
  const [calls] = useState(() => consentCalls(app))
  return <ConsentPage calls={calls} />
}
