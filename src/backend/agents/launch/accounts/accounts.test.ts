import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AccountRemovalImpact } from '#common/session/session-requests.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { HomeLayout } from '#backend/agents/adapters/members/account-homes.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { openTestLaunching } from '../testing/test-launching.ts'
import { createClaudeAccountService } from './account-service.ts'
import { proveConversationAccount } from './conversation-proof.ts'

/**
 * configDir and envFor undo each other: the folder that envFor puts into AGENT_HOME is the one
 * configDir reads back, and without that variable the home is `.agent` under HOME.
 */
const homeLayout: HomeLayout = {
  configDir: (env) => env.AGENT_HOME ?? join(env.HOME!, '.agent'),
  envFor: (folder) => ({ AGENT_HOME: folder }),
  sharedEntries: [{ name: 'settings.json', kind: 'file' }],
  historyEntries: ['projects', 'plans'],
  loginVariables: ['AGENT_KEY'],
}
const read = (...path: string[]) => readFileSync(join(...path), 'utf8')

/**
 * `more` is spread last, so a test can replace a part of adapter `a`, such as its home layout. The
 * inherited AGENT_KEY stands for a key that the user's own environment already has.
 */
function openAccounts(files: Files = {}, more: Partial<AgentAdapter> = {}) {
  const adapter = { homeLayout, supportsMultiAccount: true, supportsSharedHistory: true, ...more }
  const t = openTestLaunching([adapter, { id: 'b', supportsMultiAccount: true }], files, { AGENT_KEY: 'inherited' })
  // Read afresh at each call of the session functions below, so a test can change it while the
  // service is in use.
  const sessions = { isRunning: false, impact: { keep: [], purge: [] } as AccountRemovalImpact }
  const trashed = new Map<string, string>()
  const service = createClaudeAccountService({
    ...t,
    cancelSignIns: async () => {},
    async trash(paths) {
      for (const path of paths) {
        // The content has to be read before the file is removed. Cutting the name at its first
        // digit drops the time of a backup: `settings.json.backup-2030-01-01T…` is kept as
        // `settings.json.backup-`.
        trashed.set(basename(path).replace(/\d.*$/, ''), read(path))
        rmSync(path)
      }
      return { moved: paths.length }
    },
    sessions: {
      hasRunningSessions: () => sessions.isRunning,
      accountRemovalImpact: async () => sessions.impact,
      // Runs the removal at once, so what commit throws reaches the caller of deleteClaudeAccount.
      removeAccountSessions: async (_id, _impact, commit) => commit(),
    },
  })
  onTestFinished(() => service.dispose())
  return {
    ...t,
    ...service,
    sessions,
    trashed,
    normal: join(t.home, '.agent'),
    homeOf: (id: string) => t.accounts.configDirOf('a', id)!,
  }
}

test('accounts are listed agent by agent, each with its own home, login and key', async () => {
  // The identity is simply the key that the adapter is given, so each login in the list shows
  // which environment the account was read with.
  const t = openAccounts({}, { readIdentity: (env) => (env.AGENT_KEY ? { label: env.AGENT_KEY } : null) })
  const [work, spare] = [await t.createClaudeAccount('a', ' Work '), await t.createClaudeAccount('a', 'Spare')]
  t.signIns.setAdapterAuthEnv('a', { AGENT_KEY: 'own' }, work.id)

  // The inherited key shows up for the program's own login only. Spare has no key and must read as
  // signed out, not as `inherited`.
  expect(await t.listClaudeAccounts()).toMatchObject([
    { baseAdapterId: 'a', isCli: true, login: 'inherited' },
    { label: 'Work', login: 'own', historyMode: 'isolated' },
    { label: 'Spare', login: null },
    { baseAdapterId: 'b', isCli: true },
  ])
  // listKnown answers from what was read before, so readLogin has to come first for the new key to
  // show.
  t.signIns.setAdapterAuthEnv('a', { AGENT_KEY: 'new' }, spare.id)
  await t.readLogin('a', spare.id)
  expect(t.listKnown('a')).toMatchObject([{ isCli: true }, { login: 'own' }, { login: 'new' }])
  expect(new Set([t.normal, t.homeOf(work.id), t.homeOf(spare.id)]).size).toBe(3)
  // An account belongs to one agent: under `b`, the id of an account of `a` counts as gone, both
  // for choosing and for writing.
  expect(t.accounts.scopes.choose('b', work.id)).toEqual({ is: 'gone', accountId: work.id })
  expect(() => t.accounts.scopes.forWrite('b', work.id)).toThrow('This account no longer exists.')
  await expect(t.createClaudeAccount('b', 'x', 'shared')).rejects.toThrow('Adapter b does not support shared history')
})

test.each(['/mine', '~/mine', 'mine'])('the configuration folder %s is the same in every repository', (typed) => {
  const t = openAccounts()
  t.db.setSetting(agentSettingKey('a', 'homePath'), JSON.stringify(typed))
  // A relative folder is taken from the user's home, not from the working directory, so `mine` and
  // `~/mine` end up in the same place.
  const folder = typed === '/mine' ? typed : join(homedir(), 'mine')
  expect(t.accounts.spawnEnv('a', null)).toEqual({ AGENT_HOME: folder })
})

test('sharing a history and taking it back loses no file', async () => {
  const t = openAccounts({ '.agent/projects/p/both': 'normal' })
  const { id } = await t.createClaudeAccount('a', 'Work')
  const own = t.homeOf(id)
  // One file of each sort: `both` clashes with the normal home, `only` sits in a folder the normal
  // home lacks, and `plan` belongs to the second history entry.
  writeFiles(own, { 'projects/p/both': 'own', 'projects/q/only': 'only', 'plans/plan': 'plan' })

  t.sessions.isRunning = true
  await expect(t.setClaudeAccountHistoryMode(id, 'shared')).rejects.toThrow('Stop the running sessions on "Work"')
  const unnamed = await t.createClaudeAccount('a')
  await expect(t.setClaudeAccountHistoryMode(unnamed.id, 'shared')).rejects.toThrow('sessions on this account before')
  t.sessions.isRunning = false
  await t.setClaudeAccountHistoryMode(id, 'shared')
  // The path now leads through a link into the normal home, whose file won the clash.
  expect(read(own, 'projects/p/both')).toBe('normal')
  await t.setClaudeAccountHistoryMode(id, 'isolated')

  const backups = readdirSync(own).filter((name) => name.includes('.backup-'))
  // Only `projects` leaves a backup, because `both` had to stay behind in it. `plans` moved
  // completely, so its old folder was deleted.
  expect(backups.map((name) => read(own, name, 'p/both'))).toEqual(['own'])
  expect([read(t.normal, 'projects/q/only'), read(t.normal, 'plans/plan')]).toEqual(['only', 'plan'])
  // Taking the history back removes the link and makes an empty folder. What was merged stays in
  // the normal home.
  expect(readdirSync(join(own, 'projects'))).toEqual([])
})

test('a history that cannot be shared stays where it is', async () => {
  // A file where the folder should be makes creating the shared folder fail, before anything of
  // the account is moved.
  const t = openAccounts({ '.agent/projects': 'a file in the way' })
  const { id, historyMode } = await t.createClaudeAccount('a', 'Work', 'shared')
  // Creation does not fail over this; the account falls back to a history of its own.
  expect(historyMode).toBe('isolated')
  writeFiles(t.homeOf(id), { 'projects/talk': 'kept' })
  await expect(t.setClaudeAccountHistoryMode(id, 'shared')).rejects.toThrow('Unable to share the conversation history')
  expect(read(t.homeOf(id), 'projects/talk')).toBe('kept')
})

test('a copy of the shared configuration is reported, kept or relinked, and nothing else is', async () => {
  const t = openAccounts({ '.agent/settings.json': 'shared', '.agent/login': 'secret' })
  const { id } = await t.createClaudeAccount('a', 'Work')
  const own = t.homeOf(id)
  // The program's own login is first in the list, so the account is at index 1.
  const driftOf = async () => (await t.listClaudeAccounts())[1]!.configDrift
  await expect(t.keepClaudeAccountOwnConfig(id, 'settings.json')).rejects.toThrow('already follows the shared one')
  // The link has to go first, or the write could pass through it and change the shared file.
  rmSync(join(own, 'settings.json'))
  writeFiles(own, { 'settings.json': 'mine' })
  await t.accounts.awaitReady('a', id)
  expect(await driftOf()).toEqual([{ name: 'settings.json', sharedPath: join(t.normal, 'settings.json') }])
  await t.keepClaudeAccountOwnConfig(id, 'settings.json')
  expect(await driftOf()).toBeUndefined()

  // `login` does exist in the normal home but is not among the shared entries, and `../x` would
  // lead out of the account's home. Neither may be linked.
  for (const name of ['login', '../x'])
    await expect(t.relinkClaudeAccountSharedConfig(id, name)).rejects.toThrow('is not part')
  await t.relinkClaudeAccountSharedConfig(id, 'settings.json')
  expect(lstatSync(join(own, 'settings.json')).isSymbolicLink()).toBe(true)
  expect(
    read(
      own,
      readdirSync(own).find((name) => name.includes('.backup-'))!,
    ),
  ).toBe('mine')
})

test('an account goes only with what the user agreed to, and leaves what it shared', async () => {
  const signedOut: (string | undefined)[] = []
  const logout = async (env: Record<string, string>) => void signedOut.push(env.AGENT_HOME)
  const t = openAccounts({ '.agent/settings.json': 'shared', '.agent/projects/talk': 'talk' }, { logout })
  const { id } = await t.createClaudeAccount('a', 'Work', 'shared')
  const own = t.homeOf(id)
  t.signIns.setAdapterAuthEnv('a', { AGENT_KEY: 'own' }, id)
  // The name doubles as the time of last activity, so session 3 is the newest, and only session 2
  // is running.
  const session = (name: string, taskId: string | null) => ({
    id: name,
    taskId,
    archived: false,
    live: name === '2',
    lastActiveAt: name,
  })
  t.sessions.impact.purge = [session('1', 'old'), session('2', 'new'), session('3', null)]
  // Session 3 has no task: it counts among the 3 deleted sessions but adds no task. Task `new`
  // comes first because its session 2 is newer than session 1.
  const impact = await t.getClaudeAccountRemovalImpact(id)
  expect(impact).toMatchObject({
    tasks: [{ id: 'new', runningSessions: 1 }, { id: 'old' }],
    deletedSessions: 3,
    deletedTasks: 2,
  })

  // The user agreed to sessions 1 and 2, but 3 would go as well. The refusal must leave the
  // account usable, which awaitReady checks next.
  await expect(t.deleteClaudeAccount(id, ['1', '2'])).rejects.toThrow('More sessions would be deleted')
  await t.accounts.awaitReady('a', id)
  await t.deleteClaudeAccount(id, impact.deletedSessionIds)
  expect([existsSync(own), read(t.normal, 'projects/talk'), read(t.normal, 'settings.json')]).toEqual([
    false,
    'talk',
    'shared',
  ])
  // The agent was signed out once, with the account's own home in its environment, and the stored
  // key is gone too.
  expect([signedOut, t.authEnv.get('a', id)]).toEqual([[own], { is: 'open', variables: {} }])
  await expect(t.accounts.awaitReady('a', id)).rejects.toThrow('no longer exists. Pick another account.')
})

test('what an account had of its own goes to the trash with it, and nothing that it shared', async () => {
  const t = openAccounts({ '.agent/settings.json': 'shared' })
  const { id } = await t.createClaudeAccount('a', 'Work', 'isolated')
  await t.accounts.awaitReady('a', id)
  const own = t.homeOf(id)
  rmSync(join(own, 'settings.json'))
  writeFiles(own, { 'settings.json': 'first', login: 'secret' })
  // Relinking turns the account's own `first` into a backup, the one file that is to reach the
  // trash.
  await t.relinkClaudeAccountSharedConfig(id, 'settings.json')
  await t.deleteClaudeAccount(id, [])
  // The exact match also proves that `login` did not go to the trash, though it was deleted with
  // the home.
  expect([existsSync(own), Object.fromEntries(t.trashed)]).toEqual([false, { 'settings.json.backup-': 'first' }])
  expect(read(t.normal, 'settings.json')).toBe('shared')
})

test('a login pointer is carried past comments, but not over a login of the account itself', async () => {
  const user = (login: string) => `{"host":"h","login":"${login}"}`
  const t = openAccounts(
    { '.agent/config.json': `// managed\n{"lastLoggedInUser":${user('ann')}}` },
    { homeLayout: { ...homeLayout, carriesLoginPointer: true } },
  )
  const { id } = await t.createClaudeAccount('a', 'Work')
  const after = async (text: string) => {
    writeFiles(t.homeOf(id), { 'config.json': text })
    await t.accounts.awaitReady('a', id)
    return read(t.homeOf(id), 'config.json')
  }
  // The edit keeps the account's comment and theme and adds the two new keys behind them. The `s`
  // flag lets the pattern run across lines.
  expect(await after('// mine\n{"theme":"dark"}')).toMatch(/^\/\/ mine.*dark.*lastLoggedInUser.*ann.*loggedInUsers/s)
  // Text that can't be parsed is left alone, and so is the login of `bob`, whom the normal home
  // doesn't list.
  for (const text of ['{"damaged', `{"lastLoggedInUser":${user('bob')}}`]) expect(await after(text)).toBe(text)
})

test('a conversation is proven to be of the one account that holds it', async () => {
  // Reads `t`, which is assigned below, so it may run only after openAccounts has returned.
  const locate = (name: string, _: string, accountId: string | null): string | undefined =>
    [join(t.accounts.configDirOf('a', accountId)!, 'projects', name)].find(existsSync)
  const t = openAccounts(
    { '.agent/projects/normal': '', '.agent/projects/both': '' },
    { externalTranscripts: { locate } },
  )
  // Sees the normal conversations through its link, yet must not count as a second holder of them.
  await t.createClaudeAccount('a', 'Sharing', 'shared')
  const { id } = await t.createClaudeAccount('a', 'Work')
  writeFiles(t.homeOf(id), { 'projects/own': '', 'projects/both': '' })
  const proofs = ['normal', 'own', 'both', 'none'].map((name) =>
    proveConversationAccount(t, { adapterId: 'a', worktreePath: '/' }, name),
  )
  // Null is a proof, namely for the program's own login. Undefined means no proof: `both` has two
  // holders and `none` has none.
  expect((await Promise.all(proofs)).map((proof) => proof?.accountId)).toEqual([null, id, undefined, undefined])
})
