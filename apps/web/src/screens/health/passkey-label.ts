/** A name for a new passkey that tells it from the others: "Passkey on Mac", then "Passkey on Mac 2". */
export function defaultPasskeyLabel(taken: readonly string[], platform = platformName(navigator)): string {
  const base = platform ? `Passkey on ${platform}` : 'Passkey'
  let label = base
  for (let number = 2; taken.includes(label); number++) label = `${base} ${number}`
  return label
}

/** Not every browser has `userAgentData`. */
interface Platform {
  userAgentData?: { platform?: string }
  platform: string
}

export function platformName({ userAgentData, platform }: Platform): string {
  if (userAgentData?.platform) return userAgentData.platform
  if (platform.includes('Mac')) return 'Mac'
  return platform.includes('Win') ? 'Windows' : ''
}
