/** What is wrong with the passwords of saved logins. */
export { type BreachCheckOptions, type BreachedLogin, checkBreachedPasswords } from './breach-check.ts'
export {
  analysePasswordHealth,
  HealthIssue,
  type HealthReport,
  type LoginWithIssues,
  preparePasswordHealth,
} from './health-report.ts'
