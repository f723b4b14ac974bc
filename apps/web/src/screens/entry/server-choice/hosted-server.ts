import { ORVANE_SERVER } from '@orvane-tavra/desktop-bridge'

export const HOSTED_SERVER_HOST = new URL(ORVANE_SERVER).hostname

export const isHostedServer = (url: string) => URL.parse(url)?.hostname === HOSTED_SERVER_HOST
