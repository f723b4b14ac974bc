import { join } from 'node:path'

const ROOT = join(import.meta.dirname, '..')

/** The folder of the built web app. */
export const BUILT_SITE = join(ROOT, 'dist')

export async function buildSite(define?: Record<string, string>): Promise<void> {
  // Only who builds needs Vite. The desktop app takes the folder alone.
  const { build } = await import('vite')
  await build({ root: ROOT, logLevel: 'warn', define })
}
