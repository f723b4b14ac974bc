import { callInChromium } from './chromium.ts'
import type { Figure } from './compare.ts'
import { openItems, unlockRatio } from './measured-vault.ts'

const places = [
  { place: 'Node', unlock: unlockRatio, open: openItems },
  {
    place: 'Chromium',
    unlock: (adapter: string) => callInChromium<number>('measured-vault.ts', 'unlockRatio', adapter),
    open: (adapter: string) =>
      callInChromium<Awaited<ReturnType<typeof openItems>>>('measured-vault.ts', 'openItems', adapter),
  },
]

export const figures: Figure[] = places.flatMap(({ place, unlock, open }) =>
  (['js', 'wasm'] as const).flatMap((adapter) => {
    let longestTaskMs = Number.NaN
    return [
      {
        name: `unlock with the password, to one bare Argon2id (${place}, ${adapter})`,
        // The memory of the derivation is wiped afterwards, which the library doesn't do.
        limit: 1.15,
        measure: () => unlock(adapter),
      },
      {
        name: `open 10,000 items, to a plain loop (${place}, ${adapter})`,
        // With wasm, the key of each item gets a random handle and is wiped.
        limit: adapter === 'wasm' ? 1.4 : 1.3,
        async measure() {
          const opened = await open(adapter)
          longestTaskMs = opened.longestTaskMs
          return opened.ratio
        },
      },
      {
        name: `the longest task meanwhile, to 50 ms (${place}, ${adapter})`,
        limit: 1,
        measure: async () => longestTaskMs / 50,
      },
    ]
  }),
)
