import { join } from 'node:path'

const ASSETS = join(import.meta.dirname, '../../assets')

export const APP_ICON = join(ASSETS, 'orvane-tavra-app-default.png')

/** Small, since macOS shows a tray icon in its full size. On sharp screens the runtime takes the `@2x` file beside it. */
export const TRAY_ICON = join(ASSETS, 'orvane-tavra-tray.png')
