/*
 * Checks the rules for a draft of a cloud ticket: which problem is named first, how the text of
 * models becomes a list, and what is sent in the end. The cases start from one valid draft and
 * change only what they are about.
 */
import { expect, it } from 'vitest'
import {
  type CloudDraft,
  cloudModelList,
  cloudTicketProblem,
  cloudTicketRequest,
  EMPTY_CLOUD_DRAFT,
} from './cloud-draft.ts'

const READY: CloudDraft = { ...EMPTY_CLOUD_DRAFT, label: 'Night', models: 'gpt-5', provider: 'openai' }

// Where several things are wrong, the order of the checks counts: a blank name is reported before
// the missing models. An amount of 0.005 is half a cent and so refused, while 1000 is still
// allowed.
it.each<[string, Partial<CloudDraft>]>([
  ['', { daily: '1000', total: '1000' }],
  ['Give the ticket a name, like “Claude bench run”.', { label: ' ', models: '' }],
  ['Keep the name to 60 characters.', { label: 'n'.repeat(61) }],
  ['Add at least one model the agent may use.', { models: ' ,\n' }],
  ['Choose a daily limit in whole cents, from $0.01 to $1000.', { daily: '0.005' }],
  ['Choose a daily limit in whole cents, from $0.01 to $1000.', { daily: '' }],
  ['Choose a total limit in whole cents, from $0.01 to $1000.', { total: '1000.01' }],
  ["The daily limit can't be more than the total limit.", { daily: '5', total: '2' }],
  ['Confirm that your OpenRouter account has no paid defaults switched on.', { provider: 'openrouter' }],
])('says "%s" of %o', (problem, changes) => {
  expect(cloudTicketProblem({ ...READY, ...changes })).toBe(problem)
})

it('sends each model once, and 32 at most', () => {
  expect(cloudModelList('gpt-5\n gpt-5, o3')).toEqual(['gpt-5', 'o3'])
  // The 33 names all differ, so it's the cap that drops one, not the removal of duplicates.
  expect(cloudModelList(Array.from({ length: 33 }, (_, place) => `m${place}`).join('\n'))).toHaveLength(32)
})

it('confirms nothing for another provider than OpenRouter', () => {
  // The total of 20 and the 7 days come from the empty draft, turned from text into numbers.
  expect(cloudTicketRequest({ ...READY, label: ' Night ', confirmed: true, daily: '1.5' })).toEqual({
    label: 'Night',
    provider: 'openai',
    models: ['gpt-5'],
    dailyCap: { kind: 'usd', amount: 1.5 },
    lifetimeCap: { kind: 'usd', amount: 20 },
    expiresInDays: 7,
    noPaidDefaultsConfirmed: false,
  })
})
