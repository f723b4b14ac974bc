import { callInChromium } from './chromium.ts'
import type { Figure } from './compare.ts'

const sections = [
  { shows: 'the access map of 1,000 grants', id: 'map', shownWith: 'table.grants' },
  { shows: 'the log of agents, with 1,000 grants', id: 'audit', shownWith: '.log li' },
]

export const figures: Figure[] = sections.map(({ shows, id, shownWith }) => ({
  name: `the owner's page shows ${shows}, to putting the same HTML into it`,
  // The page first draws that it is loading, and works out what each grant still allows.
  limit: 2.5,
  measure: () => callInChromium<number>('measured-console.tsx', 'openingRatio', id, shownWith),
}))
