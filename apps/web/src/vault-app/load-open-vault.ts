/** The open vault is a piece of its own, fetched while the person still types their password. */
export async function loadOpenVault() {
  const { OpenVault } = await import('./open-vault/OpenVault.tsx')
  return { default: OpenVault }
}
