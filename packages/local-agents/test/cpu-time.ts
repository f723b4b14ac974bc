/** Returns for how long this process has computed until `work` was done. Unlike the clock, other programs hardly change that. */
export async function cpuMsOf(work: () => unknown): Promise<number> {
  const before = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}
