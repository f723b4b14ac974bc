/** One figure: how many times longer our code takes than the least work that does the same. */
export interface Figure {
  name: string
  /** The highest ratio that is allowed. */
  limit: number
  measure(): Promise<number>
}

type Run = () => unknown

interface RatioOptions {
  turns?: number
  /** Waits for what the last run has left to be done, which would slow the next one down. */
  rest?: Run
}

/**
 * Returns how many times longer `run` takes than `floor`: the median of all turns. Each turn measures both, so that
 * whatever else the machine does slows both down alike.
 */
export async function ratio(run: Run, floor: Run, { turns = 15, rest = () => {} }: RatioOptions = {}): Promise<number> {
  const ratios: number[] = []
  for (let turn = 0; turn <= turns; turn++) {
    const runFirst = turn % 2 === 0
    await rest()
    const first = await timeOf(runFirst ? run : floor)
    await rest()
    const second = await timeOf(runFirst ? floor : run)
    // The first turn warms both up.
    if (turn > 0) ratios.push(runFirst ? first / second : second / first)
  }
  return median(ratios)
}

async function timeOf(run: Run): Promise<number> {
  // Otherwise the garbage of the previous run could be collected during this one.
  globalThis.gc?.()
  const start = performance.now()
  await run()
  return performance.now() - start
}

export function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2
}

/**
 * Returns for how many milliseconds the longest task of `work` kept everything else waiting. A message that the thread
 * sends to itself arrives as soon as no task runs, so the longest gap between two messages is the longest task.
 */
export async function longestTaskDuring(work: () => Promise<unknown>): Promise<number> {
  globalThis.gc?.()
  const { port1, port2 } = new MessageChannel()
  let longest = 0
  let last = performance.now()
  port1.onmessage = () => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
    port2.postMessage(null)
  }
  port2.postMessage(null)
  await work()
  longest = Math.max(longest, performance.now() - last)
  port1.close()
  port2.close()
  return longest
}
