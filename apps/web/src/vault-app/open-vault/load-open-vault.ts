/** Loads the code of the open vault. The page does that while the person still types their password. */
export async function loadOpenVault() {
  const { OpenVault } = await import('./OpenVault.tsx')
  return { default: OpenVault }
}
