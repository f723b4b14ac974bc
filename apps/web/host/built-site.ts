import { join } from 'node:path'

/** The folder of the built web app. */
export const BUILT_SITE = join(import.meta.dirname, '../dist')
