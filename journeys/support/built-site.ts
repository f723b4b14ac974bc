/** All journeys serve one copy of the build, since a journey that runs `npm start` replaces the build meanwhile. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  interface ProvidedContext {
    /** The folder of the built web app. */
    site: string
  }
}

let site: string

export function setup({ provide }: TestProject) {
  site = mkdtempSync(join(tmpdir(), 'journeys-site-'))
  cpSync(join(import.meta.dirname, '../../apps/web/dist'), site, { recursive: true })
  provide('site', site)
}

export function teardown() {
  rmSync(site, { recursive: true })
}
