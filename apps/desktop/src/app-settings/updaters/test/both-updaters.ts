/*
 * Puts both updaters behind the same three parameters, so that one test body can run either by its
 * name.
 */
import { tmpdir } from 'node:os'
import type { ConfigTransform, UpdateOptions } from '../config-updater.ts'
import { updatePrivateGatewayConfig } from '../linux-config-updater.ts'
import { createNodePrivateConfigUpdater } from '../windows-config-updater.ts'
import { PRIVATE, playedAccessLists } from './played-access-lists.ts'

/** The two updaters that replace a file themselves. They keep the same promises. */
export const BOTH_UPDATERS = {
  'the Linux updater': updatePrivateGatewayConfig,
  'the Windows updater'(file: string, transform: ConfigTransform, options?: UpdateOptions) {
    // `tmpdir()` is the root, so a file elsewhere is refused with `config_outside_root`. The
    // played list starts out private.
    const update = createNodePrivateConfigUpdater({ root: tmpdir(), platform: 'win32', ...playedAccessLists(PRIVATE) })
    update(file, transform, options)
  },
}

export type UpdaterName = keyof typeof BOTH_UPDATERS
