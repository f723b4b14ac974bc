import { ORVANE_SERVER } from '@orvane-tavra/desktop-bridge'

export const HOSTED_SERVER_HOST = new URL(ORVANE_SERVER).hostname

export const isHostedServer = (url: string) => URL.parse(url)?.hostname === HOSTED_SERVER_HOST

/** No server can ever answer under `.example`, so a build without a hosted server leads nobody to one. */
export const isMissingServer = (url: string) => isHostedServer(url) && HOSTED_SERVER_HOST.endsWith('.example')
