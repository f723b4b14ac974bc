/** New passwords, and how strong a password is. */
export { generatePassword, type PasswordOptions } from './generate.ts'
export { loadPasswordStrength, type PasswordStrength, passwordStrength, passwordStrengthReady } from './strength.ts'
