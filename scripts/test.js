/**
 * Everything that must hold before a change lands: lint, rooms, types, tests in Node and in a real Chromium, the build
 * and the journeys through the whole system. With `--fast`, without the journeys.
 */
import { spawnSync } from 'node:child_process'
import { checkRooms } from './check-rooms.js'
import { findChromium } from './chromium.js'
import { fail, run, setUp, toolEnvironment } from './setup.js'

const projects = process.argv.includes('--fast') ? ['--project', 'node', '--project', 'browser'] : []

const env = toolEnvironment(setUp())
env.CHROMIUM = findChromium() ?? installChromium()

run(['biome'], ['check', '--error-on-warnings', '.'], env)
checkRooms()
for (const runtime of ['', '.page', '.server']) run(['tsc'], ['-p', `tsconfig${runtime}.json`], env)
run(['vite'], ['build', 'apps/web', '--logLevel', 'warn'], env)
run(['vitest'], ['run', ...projects], env)

function installChromium() {
  const canInstall = process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0
  if (canInstall) {
    console.log('Installing Chromium…')
    const quiet = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    run(['apt-get'], ['update', '-qq'], quiet)
    run(['apt-get'], ['install', '-qq', '--no-install-recommends', 'chromium'], quiet)
  }
  return findChromium() ?? fail('The tests need Chromium: install it, or name its program in the variable CHROMIUM.')
}
