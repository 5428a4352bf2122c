/*
 * Runs the capability cache against a scripted agent in a real process and checks when it starts a
 * probe, what it keeps and what it announces. `openCache` builds the world of a test: a database,
 * a program file that can be replaced, and a clock, sign-in state and trust that the test changes
 * by hand. The tests act on the cache and then compare the `probes` and `announced` lists, so an
 * unwanted probe fails a test as surely as a missing one. The groups cover models, the commands of
 * a folder, and the default effort.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { defaultModelKey } from '#common/agents/capabilities.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { AppliedEffortReport } from '#backend/agents/adapters/members/catalogue.ts'
import type { CapabilitiesSnapshot } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { createAgentLaunching } from '../agent-launching.ts'
import { quietLaunchingOptions } from '../testing/quiet-launching.ts'
import { createAdapterCapabilityCache } from './capability-cache.ts'
import type { CatalogueGround } from './catalogue-ground.ts'
import { findOption, launchSelectOption, modelIdsOf, withValue } from '#common/agents/selection/config-options.ts'

const id = 'scripted'

/** A cache over a real agent process, whose program, login, clock and accounts the test holds. */
function openCache(members: Partial<AgentAdapter> = {}, script: Parameters<typeof scriptedAgent>[0] = {}) {
  const stored = openTestDatabase()
  const folder = temporaryFolder()
  const agent = scriptedAgent(script)
  const program = join(folder.path, 'agent')
  // The wrapper gives each test a program file of its own. `replaceProgram` appends a shell
  // comment to it, which changes the file but not the agent that it runs.
  writeFileSync(program, `#!/bin/sh\nexec "${agent.command}" "$@"\n`, { mode: 0o755 })
  const adapter: AgentAdapter = { id, name: 'Scripted', command: program, args: agent.args, ...members }
  const { logger } = createRecordingLogger()
  const events = new BackendEventEmitter()
  const db = stored.database
  const env = { ...process.env, HOME: folder.path }
  const cipher = { encrypt: String, decrypt: String, unlock: async () => true } as never
  const launching = createAgentLaunching({
    ...quietLaunchingOptions,
    db,
    events,
    logger,
    cipher,
    env,
    builtIn: [() => adapter],
  })
  // Suspends probing first, so that no new probe begins while the running ones are ended. The
  // agent, the database and the folder go only after that, as a probe may still use them.
  onTestFinished(async () => {
    world.isSuspended = true
    await launching.endProbes()
    agent[Symbol.dispose]()
    stored[Symbol.dispose]()
    folder.remove()
  })

  // The cache reads these through the functions of `ground` at each call, so a test can change
  // them at any time without building a new cache.
  const world = { now: 0, generation: 0, isSuspended: false, isTrusted: true, beforeProbe: async () => {} }
  const probes: string[] = []
  const announced: string[] = []
  for (const name of ['adapter-capabilities-changed', 'agent-defaults-changed', 'repo-commands-changed'] as const) {
    events.on(name, () => void announced.push(name))
  }
  // The spread comes first, so that the members below it replace those of the real launching.
  const ground: CatalogueGround = {
    ...launching,
    db,
    events,
    logger,
    accounts: { awaitReady: async () => {}, effectiveAccount: (_, account) => account, spawnEnv: () => ({}) },
    accountEnv: (_, account) => ({ ACCOUNT: account ?? '' }),
    isAccountUsable: (_, account) => account !== 'gone',
    signIns: {
      advertisedMethods: () => [],
      generation: () => world.generation,
      recordNeedsSignIn() {},
      recordSignedIn() {},
    },
    probes: {
      async run(request, ask) {
        // Noted before the hook runs, so `beforeProbe` already finds its own probe counted. A null
        // account is filtered out, which gives `probe` without an account and `probe a` for
        // account a.
        probes.push([request.label, request.accountId].filter(Boolean).join(' '))
        await world.beforeProbe()
        // The account was only needed for the list above; the real runner is given none, as the
        // accounts of these tests are made up.
        return launching.probes.run({ ...request, accountId: null }, ask)
      },
    },
    activePolicy: () => null,
    isProbingSuspended: () => world.isSuspended,
    mayRunCodeOf: async () => world.isTrusted,
    now: () => world.now,
  }
  return {
    cache: createAdapterCapabilityCache(ground),
    // A second cache over the same ground shares the database but nothing that the first one held
    // in memory.
    restart: () => createAdapterCapabilityCache(ground),
    replaceProgram: () => appendFileSync(program, '# newer\n'),
    adapter,
    agent,
    announced,
    db,
    folder: folder.path,
    probes,
    world,
  }
}

const broken = { answers: { 'session/new': { error: { message: 'Out of order', code: -32603 } } } }

describe('models', { timeout: 120_000 }, () => {
  test('readers share one probe, a restart needs none, and a replaced program gives exactly one more', async () => {
    const { cache, restart, replaceProgram, probes, announced, agent } = openCache({ probesEachModel: true })
    const [first, second] = await Promise.all([cache.getAdapterCapabilities(id), cache.getAdapterCapabilities(id)])
    expect(first).toMatchObject({ defaultModelId: 'steady', currentModeId: 'ask', source: 'probe' })
    expect(findOption(first!.configOptionsByModel.quick!, 'model')?.currentValue).toBe('quick')
    // Both reads were served by one probe, yet each answer has its own, rising order.
    expect(second!.observation.order).toBeGreaterThan(first!.observation.order)
    // If the agent was never asked, pid 0 stands in. Signalling that reaches the test's own
    // process group and doesn't throw, so the next check fails.
    const [{ pid } = { pid: 0 }] = agent.received('session/new')
    // Signal 0 only asks whether the process exists; ESRCH shows that the probe left none behind.
    expect(() => process.kill(pid, 0)).toThrow('ESRCH')

    const later = restart()
    await later.getAdapterCapabilities(id)
    expect(probes).toHaveLength(1)

    replaceProgram()
    // A record exists by now, so these reads return it and leave the new probe running. Hence the
    // wait for a second announcement, the first being that of the first probe.
    await Promise.all([later.getAdapterCapabilities(id), later.getAdapterCapabilities(id)])
    await waitUntil(() => announced.length === 2, { what: 'the new probe' })
    // A recheck would probe again if the record were still out of date, so the count of 2 shows
    // that it is settled.
    await later.settledAdapterCapabilitiesForAccount(id, null, { recheck: true })
    expect(probes).toHaveLength(2)
  })

  test('accounts take turns, and what a program said while it was replaced is asked again', async () => {
    const { cache, probes, world, replaceProgram, announced } = openCache({ supportsMultiAccount: true })
    world.beforeProbe = async () => {
      // Replaces the program during the first probe only; without the condition each answer would
      // be outdated on arrival.
      if (probes.length === 1) replaceProgram()
    }
    const reads = ['a', 'b'].map((accountId) => cache.getAdapterCapabilities(id, { accountId }))
    await Promise.all(reads)
    // The first answer for a is dropped and asked again before b has its turn. The two
    // announcements below belong to the kept answers, one for each account.
    expect(probes).toEqual(['probe a', 'probe a', 'probe b'])
    expect(announced).toHaveLength(2)
    // An unusable account starts no probe, but the read still returns the record with the
    // catalogues of the others.
    expect(Object.keys((await cache.getAdapterCapabilities(id, { accountId: 'gone' }))!.modelCatalogs!)).toEqual([
      'a',
      'b',
    ])
    expect(await cache.settledAdapterCapabilitiesForAccount(id, 'gone')).toMatchObject({
      enriched: true,
      isFallback: true,
    })
    expect(probes).toHaveLength(3)
  })

  test('a failing agent fails no read, and rests until its back-off is over or a refresh is forced', async () => {
    const { cache, probes, world } = openCache({ supportsMultiAccount: true }, broken)
    expect(await cache.getAdapterCapabilities(id)).toBeNull()
    await cache.getAdapterCapabilities(id)
    // `mount` makes a read respect the back-off even when it is also forced.
    await cache.getAdapterCapabilities(id, { force: true, mount: true })
    await cache.settledAdapterCapabilitiesForAccount(id, null)
    expect(probes).toHaveLength(1)
    // Forced without `mount`, the read ignores the back-off and makes the second probe. An hour
    // later the back-off is over, so the mounted read makes the third.
    await cache.getAdapterCapabilities(id, { force: true })
    world.now += 3_600_000
    await cache.getAdapterCapabilities(id, { mount: true })
    expect(probes).toHaveLength(3)
  })

  test('a signed-out account keeps its list, and is probed again after a sign-in', async () => {
    let isSignedIn = true
    const { cache, probes, world, replaceProgram } = openCache({ checkAuthenticated: async () => isSignedIn })
    await cache.getAdapterCapabilities(id)
    isSignedIn = false
    replaceProgram()
    // Even a forced read keeps the old list here: the count below stays at 1, so the signed-out
    // agent was not probed.
    expect(await cache.getAdapterCapabilities(id, { force: true })).toMatchObject({ defaultModelId: 'steady' })
    isSignedIn = true
    // Neither the hour nor the check that now succeeds brings a new probe. Only the higher sign-in
    // generation further down does, although the program was replaced long before.
    world.now += 3_600_000
    await cache.settledAdapterCapabilitiesForAccount(id, null, { recheck: true })
    expect(probes).toHaveLength(1)
    world.generation++
    await cache.settledAdapterCapabilitiesForAccount(id, null, { recheck: true })
    expect(probes).toHaveLength(2)
  })

  test("an agent that needs its own catalogue lends none, not even to the same account's next login", async () => {
    let login = 'ann'
    const members = { supportsMultiAccount: true, requiresOwnCatalog: true, launchCatalogIdentity: () => login }
    const { cache } = openCache(members)
    await cache.getAdapterCapabilities(id, { accountId: 'a' })
    const empty = { availableModes: [], defaultModelId: null, launchOptionsUnverified: true }
    expect(cache.cached(id, 'a')?.defaultModelId).toBe('steady')
    expect(cache.cached(id, 'b')).toMatchObject(empty)
    // The catalogue was stored under the identity ann, so account a loses it as soon as its login
    // reads bob.
    login = 'bob'
    expect(cache.cached(id, 'a')).toMatchObject(empty)
  })

  test('a launch catalogue enriches the record, stands in unverified for other accounts, and outlives a restart', async () => {
    const reads: string[] = []
    const { cache, restart, announced, probes, replaceProgram } = openCache({
      // A program for terminals alone is never started as a chat.
      terminalCommand: 'agent',
      getStrategy: () => 'terminal',
      configOptionLabels: { model: 'Engine' },
      launchCatalogIdentity: (env) => `login ${env.ACCOUNT}`,
      // `push` returns the new length, so the model's name counts the reads: `model 1` after the
      // first, `model 2` after the second.
      probeLaunchCatalog: async ({ env }) => ({ models: [`model ${reads.push(env.ACCOUNT!)}`] }),
      enrichCapabilities(view, catalog) {
        const values = (catalog?.models ?? []).map((model) => ({ value: model as string, name: '' }))
        return {
          ...view,
          configOptionsByModel: { [defaultModelKey]: [launchSelectOption({ id: 'model', name: 'M', values })] },
        }
      },
    })
    // Flattens a view to the option's label, its model ids and the unverified flag. With one model
    // that makes three entries, and without a catalogue only two, which the wait below relies on.
    const seenBy = (reader: typeof cache, account: string | null) => {
      const { configOptionsByModel, launchOptionsUnverified } = reader.cached(id, account)!
      const options = configOptionsByModel[defaultModelKey]!
      return [options[0]!.name, ...modelIdsOf(options), launchOptionsUnverified]
    }
    await cache.getAdapterCapabilities(id)
    // The read starts the launch catalogue without waiting for it, so the test has to.
    await waitUntil(() => announced.length > 0 && seenBy(cache, null).length === 3, { what: 'the launch catalogue' })
    const later = restart()
    await later.settledAdapterCapabilitiesForAccount(id, null, { recheck: true })
    // Still `model 1` after a recheck, so the new cache took the catalogue from storage. Account b
    // has another login identity and gets the same list marked as unverified.
    expect(seenBy(later, null)).toEqual(['Engine', 'model 1', undefined])
    expect(seenBy(later, 'b')).toEqual(['Engine', 'model 1', true])
    replaceProgram()
    await later.settledAdapterCapabilitiesForAccount(id, null, { recheck: true })
    expect(seenBy(later, null)).toEqual(['Engine', 'model 2', undefined])
    expect(probes).toEqual([])
  })

  test("sessions add what is new, but neither their picks nor a replaced program's word", async () => {
    const { cache, adapter, announced, folder, replaceProgram, db } = openCache()
    const record = (await cache.getAdapterCapabilities(id))!
    // Copies the options of steady and changes only their current values, as a session does when
    // the user picks something.
    const optionsWith = (values: Record<string, string>) =>
      record.configOptionsByModel.steady!.map((option) => withValue(option, values[option.id] ?? option.currentValue))
    const opened: CapabilitiesSnapshot = {
      availableModes: record.availableModes,
      currentModeId: 'ask',
      configOptions: optionsWith({}),
      currentModelId: 'steady',
      agentDefaultModelId: 'steady',
      agentDefaultModeId: 'ask',
      agentDefaultConfigValues: { effort: 'medium' },
      availableCommands: [],
      uniformModelOptions: false,
      advertisesFork: true,
      advertisesSteering: false,
    }
    const observer = cache.observeSession({ adapter, accountId: null, repoId: '', cwd: folder })
    observer.noteDefaults(opened)
    observer.noteOptions({ ...opened, currentModeId: 'code', configOptions: optionsWith({ effort: 'high' }) })
    // One announcement comes from the probe and one from the defaults. Picking code and high added
    // nothing new, so it was not announced.
    expect(announced).toEqual(['adapter-capabilities-changed', 'agent-defaults-changed'])
    expect(db.getAgentDefaults(id, null, null)).toMatchObject({ defaultModelId: 'steady', defaultModeId: 'ask' })

    observer.noteOptions({
      ...opened,
      currentModelId: 'quick',
      configOptions: optionsWith({ model: 'quick', effort: 'low' }),
    })
    expect(cache.cached(id, null)).toMatchObject({ defaultModelId: 'steady', source: 'probe' })
    // The session showed low for quick, but that was a pick; the record keeps medium.
    expect(findOption(cache.cached(id, null)!.configOptionsByModel.quick!, 'effort')?.currentValue).toBe('medium')

    replaceProgram()
    // This observer belongs to the program that was there when it was made, so its empty list of
    // modes must not overwrite the record.
    observer.noteOptions({ ...opened, availableModes: [] })
    expect(cache.cached(id, null)?.availableModes).toEqual(record.availableModes)
  })
})

describe('commands', { timeout: 120_000 }, () => {
  test('are read once per folder until they are too old, and never in a folder that is not trusted', async () => {
    const { cache, folder, probes, world, agent } = openCache({
      commandsCacheMaxAgeMs: 1000,
      commandsUpdateWaitMs: 60_000,
    })
    world.isTrusted = false
    // An untrusted folder gives an unresolved answer, and the agent isn't started there.
    expect(await cache.getRepoCommands(id, folder)).toEqual({ commands: [], resolved: false })
    world.isTrusted = true
    const [answer] = await Promise.all([cache.getRepoCommands(id, folder), cache.getRepoCommands(id, folder)])
    expect(answer.resolved && answer.commands.length > 0).toBe(true)
    // The list must match in length too, so the two reads at once opened a single session, in the
    // folder asked about.
    expect(agent.received('session/new')).toMatchObject([{ params: { cwd: folder } }])
    world.now += 2000
    // The answer is 2000 ms old and the limit is 1000, yet a mounting picker takes it as it is.
    // The plain read after it makes the second probe.
    expect(await cache.getRepoCommands(id, folder, { mount: true })).toEqual(answer)
    expect(probes).toHaveLength(1)
    await cache.getRepoCommands(id, folder)
    expect(probes).toHaveLength(2)
  })

  test.each([
    { name: 'is silent', script: { opened: [] } },
    { name: 'fails', script: broken },
  ])('of an agent that $name stay as they were, and a picker does not ask again', async ({ script }) => {
    // The wait of 1 ms lets the silent agent's probe give up at once.
    const { cache, folder, probes, adapter } = openCache({ commandsUpdateWaitMs: 1 }, script)
    const nothing = { commands: [], resolved: false }
    expect(await cache.getRepoCommands(id, folder)).toEqual(nothing)
    expect(await cache.getRepoCommands(id, folder, { mount: true })).toEqual(nothing)
    expect(probes).toHaveLength(1)
    const commands = [{ name: 'review', description: '' }]
    cache.observeSession({ adapter, accountId: null, repoId: '', cwd: folder }).noteCommands(commands)
    // The forced probe brings nothing again, so the commands that the session told of are kept,
    // and `resolved` stays false.
    expect(await cache.getRepoCommands(id, folder, { force: true })).toEqual({ commands, resolved: false })
  })
})

describe('default effort', { timeout: 120_000 }, () => {
  function openEfforts(answer: NonNullable<NonNullable<Parameters<typeof scriptedAgent>[0]>['answers']>[string]) {
    const login = { name: 'ann' }
    const appliedEffortReport: AppliedEffortReport = {
      extMethod: '_effort',
      parse: (efforts) => efforts as Record<string, string>,
      loginIdentity: () => login.name,
      // `settings` is assigned only after `openCache` returns. That works because this function
      // reads it when called, not when it is defined.
      inputs: () => ({ files: [settings], dirs: [] }),
      envPrefixes: [],
    }
    const opened = openCache({ appliedEffortReport, commandsUpdateWaitMs: 60_000 }, { answers: { _effort: answer } })
    const settings: string = join(opened.folder, 'settings.json')
    const stored = (repoId: string | null = null) => opened.db.getAgentDefaults(id, null, repoId)?.defaultEffort?.answer
    return { ...opened, login, settings, stored }
  }
  const answered = { result: { steady: 'high' } }

  test('is asked again only when an input changed, and goes with the probe of the commands', async () => {
    const { cache, probes, settings, stored, db, folder, agent } = openEfforts(answered)
    // Two calls at once share a probe, and the third finds its inputs unchanged. The agent is
    // therefore asked once, for both models together.
    await Promise.all([cache.refreshDefaultEffort(id, null, null), cache.refreshDefaultEffort(id, null, null)])
    await cache.refreshDefaultEffort(id, null, null)
    expect(stored()).toEqual(answered.result)
    expect(agent.received('_effort')).toMatchObject([{ params: { models: ['steady', 'quick'] } }])
    writeFileSync(settings, '{}')
    await cache.refreshDefaultEffort(id, null, null)

    const repo = db.addRepo({ path: folder, name: 'repo' })
    // For a repo this call starts no probe of its own. The question rides along with the command
    // probe that the next line causes, so the list ends with a single `cmd-probe`.
    await cache.refreshDefaultEffort(id, null, repo.id)
    expect((await cache.getRepoCommands(id, folder)).resolved).toBe(true)
    expect(stored(repo.id)).toEqual(answered.result)
    expect(probes).toEqual(['effort-probe', 'effort-probe', 'cmd-probe'])
  })

  test('waits while probing is suspended, and is asked anew when the login changed under it', async () => {
    const { cache, probes, world, login, stored, announced } = openEfforts(answered)
    world.isSuspended = true
    await cache.refreshDefaultEffort(id, null, null)
    expect(probes).toEqual([])
    world.isSuspended = false
    // Changes the login after the first probe has begun for ann. Its answer is dropped, and the
    // second probe starts and ends as bob.
    world.beforeProbe = async () => void (login.name = 'bob')
    // Takes up the refresh that was put off by the suspension, without a new call for it.
    cache.resumeProbing()
    await waitUntil(() => stored() !== undefined, { what: 'the answer' })
    // Two probes but one announcement: the dropped answer isn't told to anyone.
    expect([probes.length, announced.length]).toEqual([2, 1])
  })

  test('is forgotten when the agent does not know the question', async () => {
    const { cache, db, stored, probes } = openEfforts({ error: { code: -32601, message: 'Method not found' } })
    db.saveDefaultEffortAnswer(id, null, null, { steady: 'low' }, 'older', null, '')
    await cache.refreshDefaultEffort(id, null, null)
    await cache.refreshDefaultEffort(id, null, null)
    // The unknown method removes the answer seeded above, and the second refresh doesn't ask
    // again.
    expect([stored(), probes.length]).toEqual([undefined, 1])
  })
})
