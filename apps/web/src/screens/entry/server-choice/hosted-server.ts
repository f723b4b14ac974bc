/** The host of the server that the desktop app offers a new install. */
export const HOSTED_SERVER_HOST = 'vault.orvane-tavra.example'

export const isHostedServer = (url: string) => URL.parse(url)?.hostname === HOSTED_SERVER_HOST
