/*
 * Checks how a reset time is worded, in which order the ways to continue are offered, and what
 * remains of a planned switch when its account is gone. The functions are called directly with
 * plain data and a fixed `now`.
 */
import { expect, test } from 'vitest'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { limitContinueOptions, pickAutomaticLimitOption } from './continue-options.ts'
import { deferredSwitchStep, limitWhenText } from './limit-steps.ts'

const now = new Date(2026, 2, 4, 10).getTime()
const hours = 3_600_000

// The rows lie on the borders between the wordings. 15 hours after 10:00 is already the next
// calendar day, though less than a day away. 143 hours still gets a weekday, while 144 hours is
// exactly the limit of six days and gets a date.
test.each([
  { name: 'later today', at: now + 3 * hours, text: 'at 1:00 PM' },
  { name: 'after midnight', at: now + 15 * hours, text: 'tomorrow at 1:00 AM' },
  { name: 'in a little less than six days', at: now + 143 * hours, text: 'on Tue at 9:00 AM' },
  { name: 'in six days', at: now + 144 * hours, text: 'on Mar 10 at 10:00 AM' },
])('a reset $name is told as "$text"', ({ at, text }) => expect(limitWhenText(t, at, now)).toBe(text))

const account = (id: string, more: Partial<ListedAgentAccount> = {}): ListedAgentAccount => ({
  id,
  baseAdapterId: 'one',
  isCli: false,
  label: id,
  login: null,
  ...more,
})
const agents = [
  { id: 'one', name: 'One', enabled: true, installed: true },
  { id: 'two', name: 'Two', enabled: true, installed: true },
  { id: 'off', name: 'Off', enabled: false, installed: true },
] as AgentListEntry[]
const accounts = [account('now'), account('shared'), account('apart', { historyMode: 'isolated' })]
const session = { adapterId: 'one', accountId: 'now', strategy: 'acp', taskId: 'task' } as const
/**
 * `apart` has no row here and can't take over the conversation, and `off` is disabled, so it must
 * not turn up among the options.
 */
const source = {
  session,
  accounts,
  agents,
  rows: [
    { account: accounts[0]!, accountId: 'now', state: 'current' as const },
    { account: accounts[1]!, accountId: 'shared', state: 'available' as const },
  ],
  canChoose: () => true,
}
const shape = (options: ReturnType<typeof limitContinueOptions>) => options.map(({ kind, name }) => `${kind} ${name}`)

test('the conversation goes on first, then its agent on another account, then another agent', () => {
  const options = limitContinueOptions(source)
  expect(shape(options)).toEqual(['move shared', 'new apart', 'new Two'])
  expect(options[1]).toMatchObject({ isolated: true })
  expect(shape(limitContinueOptions({ ...source, session: { ...session, taskId: undefined } }))).toEqual([
    'move shared',
  ])
  // Rejects the move, so the automatic pick must pass over the first option and take the next free
  // one, `apart`, ahead of `Two`.
  const isFree = ({ kind }: { kind: string }) => kind === 'new'
  expect(pickAutomaticLimitOption(options, isFree)?.name).toBe('apart')
})

test('a switch whose account is gone can still be waited for', () => {
  // The empty list of options stands for the missing account: the primary button goes, and waiting
  // stays.
  const step = deferredSwitchStep({ t, sessionId: 's' }, { accountId: 'gone', name: 'Gone', limitAt: 7 }, [])
  expect(step).toMatchObject({ key: 'deferred:s:7', actions: [{ command: { kind: 'wait' } }] })
  expect(step.primary).toBeUndefined()
})
