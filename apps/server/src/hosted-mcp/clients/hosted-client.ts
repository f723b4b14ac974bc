/** An AI client as the authorisation server knows it. All of it is what the client says about itself. */
export interface HostedClient {
  id: string
  name: string
  redirectUris: readonly string[]
}

export const MAX_CLIENT_NAME_LENGTH = 80
export const MAX_REDIRECT_URIS = 5
