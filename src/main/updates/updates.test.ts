/*
 * Exercises the app updater together with the desktop wrapper, profile hooks, logger and downgrade
 * recovery around it. Most tests use an updater whose methods do nothing and announce its events
 * by hand, while one fetches and installs a release from a test feed. The follow helper wires an
 * updater into createAppUpdater and writes callbacks, dialog details and events into one steps
 * array, so a single comparison also checks the order between them. The app updater has to exist
 * before a test announces anything, because it is what turns those announcements into state.
 */
import { existsSync, symlinkSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createRestartDrain } from '#backend/tools/server/restart-drain.ts'
import { Events } from '#platform/events.ts'
import type { Shell } from '#platform/shell.ts'
import { createTestReleases, startedVersion } from '#platform/updater/testing/test-releases.ts'
import { NoRoomError } from '#platform/updater/room.ts'
import { createUpdater, type Updater, type UpdaterEvents } from '#platform/updater/updater.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createProfiles, type Profiles } from '../profiles/profiles.ts'
import { readProfilesState } from '../profiles/state/profiles-state.ts'
import { createAppUpdater, type AppUpdaterOptions } from './app-updater.ts'
import { downgradeDialogDetail, recoverFromDowngrade, refuseNewerData } from './downgrade-recovery.ts'
import { createProfileUpdateHooks, quitOtherProfilesOnQuit } from './profiles-around-update.ts'
import { createDesktopUpdates } from './desktop-updates.ts'
import { createUpdateStager, type UpdateStager } from './update-stager.ts'
import { createUpdaterLogger } from './updater-logger.ts'

/** An updater that does nothing by itself: the test announces what happens. */
function createQuietUpdater() {
  const events = new Events<UpdaterEvents>()
  const updater: Updater = {
    log: { info() {}, error() {} },
    autoDownload: true,
    installOnQuit: true,
    root: '/opt/orvane',
    feedVersion: null,
    findObstacle: () => null,
    check: async () => null,
    download: async () => {},
    stage: async () => {},
    install: async () => {},
    tidyUp: async () => {},
    on: (event, listener) => events.on(event, listener),
  }
  // Tests call emit on its own, so it has to stay bound to events. The cast gives it back the
  // typed signature that bind does not keep for a generic method.
  return { updater, announce: events.emit.bind(events) as typeof events.emit }
}

function follow(updater: Updater, changes: Partial<AppUpdaterOptions> = {}) {
  const { logger, lines } = createRecordingLogger()
  const steps: unknown[] = []
  // The void makes each callback resolve to nothing instead of the new length of the array, which
  // push returns.
  const note = (step: string) => async () => void steps.push(step)
  const appUpdater = createAppUpdater({
    updater,
    updateStager: createUpdateStager(updater, logger),
    onQuitForUpdate: note('others quit'),
    onInstallFailed: note('others return'),
    flushWindowState: note('windows noted'),
    exitForUpdate: note('exit'),
    exitNow: note('exit at once'),
    // Without a drain an install has no tool calls to wait for. Tests about waiting pass their own
    // through changes, which is spread last and so wins over these defaults.
    getMcpRestartDrain: () => null,
    translate: () => t,
    dialog: { message: async (_, { detail }) => steps.push(detail) },
    env: {},
    startArguments: ['--resume'],
    logger,
    ...changes,
  })
  // Events are stored as arrays that start with their name, which tells them apart from the bare
  // strings of the callbacks and the dialog.
  for (const event of ['update-available', 'update-downloaded', 'update-not-available', 'error'] as const) {
    appUpdater.on(event, (...details) => void steps.push([event, ...details]))
  }
  return { appUpdater, steps, lines, messages: () => lines.map(({ message }) => message) }
}

const noForwarders = { park: async () => [], resume: async () => {} }

test.skipIf(process.platform === 'win32')(
  'an update is fetched by itself, and waits for the tool calls of agents before it is installed',
  async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    const app = { path: () => releases.data, onExit() {}, relaunch() {}, switchValue: () => '' }
    const { release } = releases
    const updater = createUpdater({ release, app, feed: release.feed, openFetch: async () => fetch })
    // The test keeps hold of the drain to enter tool calls through its coordinator, while the app
    // updater gets the same one to wait on.
    const restart = createRestartDrain({ forwarders: noForwarders })
    const { appUpdater, steps } = follow(updater, { getMcpRestartDrain: () => restart })

    // The check answers as soon as it has found something. Nobody asks for the download that
    // follows, so the test has to wait for the ready state.
    expect(await appUpdater.check()).toEqual({ outcome: 'update-found' })
    await vi.waitUntil(() => appUpdater.state() === 'ready')
    expect(appUpdater.status()).toMatchObject({ version: '1.1.0', downloaded: true, download: null })

    // An entered call keeps the drain waiting until it is disposed. Awaiting the install here
    // would therefore block the test for good.
    const call = restart.coordinator.enter()
    const installed = appUpdater.install()
    expect(appUpdater.status().restart).toEqual({ phase: 'waiting', activeToolCalls: 1 })
    // A second request during the wait is accepted too, yet the steps at the end show that the
    // others quit, and the program exits, just once.
    expect(appUpdater.install()).toBeInstanceOf(Promise)
    // The call is told to stop through its signal, but the old version stays in place until the
    // call has really ended.
    await vi.waitUntil(() => call.signal.aborted)
    expect(startedVersion(releases.root)).toBe('1.0.0')
    call[Symbol.dispose]()
    await installed
    expect(startedVersion(releases.root)).toBe('1.1.0')
    // The order counts: other profiles quit first, then the window state is noted, and the exit
    // comes last because nothing can run after it.
    expect(steps).toEqual([
      ['update-available', '1.1.0'],
      ['update-downloaded', { version: '1.1.0', requiresAdminInstall: false }],
      'others quit',
      'windows noted',
      'exit',
    ])
  },
)

test('the person need not wait for tool calls', async () => {
  const { updater, announce } = createQuietUpdater()
  const restart = createRestartDrain({ forwarders: noForwarders })
  const { appUpdater, steps, lines } = follow(updater, { getMcpRestartDrain: () => restart })
  announce('downloaded', { version: '2.0.0', downloadedFile: null })
  // The call stays entered until the test ends, so only skipWait can let this install through.
  using _call = restart.coordinator.enter()
  const installed = appUpdater.install()
  appUpdater.skipWait()
  await installed
  expect(steps.at(-1)).toBe('exit')
  // Skipping leaves a trace: a warning that names the aborted wait and the one call that was still
  // active.
  expect(lines.find(({ level }) => level === 'warn')?.fields).toMatchObject({ outcome: 'aborted', activeToolCalls: 1 })
})

test('what a person writes while an update waits for agents is not discarded without a question', async () => {
  const { updater, announce } = createQuietUpdater()
  const { logger } = createRecordingLogger()
  const restart = createRestartDrain({ forwarders: noForwarders })
  const windows = ['given up', 'written in since'] as const
  // The answers of asked are queued one at a time below, while exit and errors only count their
  // calls.
  const [asked, exit, errors] = [
    vi.fn<(window: unknown) => Promise<boolean>>(),
    vi.fn<() => void>(),
    vi.fn<() => void>(),
  ]
  // Only the parts that an install touches are filled in, hence the cast where this is passed on.
  const desktop = {
    shell: { updater, windows: () => windows },
    root: { mcpRestartDrain: restart },
    state: {},
    quitting: { confirm: async () => true, exit },
    unsavedPages: { isAtRisk: (window: unknown) => window === windows[0], mayReplace: asked },
    profiles: { isDefaultProfile: true },
    translate: () => t,
    logger,
  }
  const updates = createDesktopUpdates(desktop as never)!
  updates.on('error', errors)
  announce('downloaded', { version: '2.0.0', downloadedFile: null })

  // A refusal is no failure: the program does not exit, no error is announced, and the drain ends
  // so that agents can go on working.
  asked.mockResolvedValueOnce(false)
  await updates.installUpdate()
  expect([exit.mock.calls.length, errors.mock.calls.length, restart.coordinator.isDraining]).toEqual([0, 0, false])
  asked.mockResolvedValueOnce(true)
  await updates.installUpdate()
  expect(exit).toHaveBeenCalledOnce()
  // isAtRisk holds for the first window only, and mayReplace is asked about the second only, once
  // for each of the two installs.
  expect(asked.mock.calls).toEqual([[windows[1]], [windows[1]]])
})

test('after a failed install agents, profiles and downloads go on as before', async () => {
  const { updater, announce } = createQuietUpdater()
  const restart = createRestartDrain({ forwarders: noForwarders })
  // The install fails after the other profiles have quit, so everything that was stopped for it
  // has to be started again.
  updater.install = () => Promise.reject(new Error('The disk is full.'))
  const { appUpdater, steps } = follow(updater, { getMcpRestartDrain: () => restart })
  announce('downloaded', { version: '2.0.0', downloadedFile: null })
  await appUpdater.install()
  // The profiles are brought back before the error is announced, so whoever hears of it finds them
  // restored.
  expect(steps.slice(-2)).toEqual(['others return', ['error', 'The disk is full.', 'install']])
  expect([updater.autoDownload, restart.coordinator.isDraining]).toEqual([true, false])
  // The download still counts after the failure and the restart is back at idle, so the same
  // version can be installed later without fetching it again.
  expect(appUpdater.status()).toMatchObject({ downloaded: true, restart: { phase: 'idle' } })
})

test('a program that hangs at its end is ended, since the new version waits for that', async () => {
  const { updater, announce } = createQuietUpdater()
  const exitNow = vi.fn<() => void>()
  // An exit that never settles stands for the hang. With a limit of 1 ms exitNow follows almost at
  // once.
  const { appUpdater } = follow(updater, { exitForUpdate: () => new Promise(() => {}), exitNow, exitLimitMs: 1 })
  announce('downloaded', { version: '2.0.0', downloadedFile: null })
  // Not awaited, because the exit it depends on never settles.
  void appUpdater.install()
  await expect.poll(() => exitNow.mock.calls).toHaveLength(1)
})

// Under snap the install ends without a word. A folder that is read-only gives an error event
// first and then the dialog with the folder's name.
test.for([
  { name: 'snapd updates it', env: { SNAP: '/opt' }, told: [] },
  {
    name: 'its folder cannot be written to',
    findObstacle: () => 'read-only' as const,
    told: [['error', t('updater.relocate.title'), 'install'], t('updater.relocate.detail', { folder: '/opt/orvane' })],
  },
])('nothing is installed where $name', async ({ env = {}, findObstacle = () => null, told }) => {
  const { updater, announce } = createQuietUpdater()
  updater.findObstacle = findObstacle
  const { appUpdater, steps } = follow(updater, { env })
  announce('downloaded', { version: '2.0.0', downloadedFile: null })
  // Drops what the download itself announced, so that only the effects of the install are
  // compared.
  steps.length = 0
  await appUpdater.install()
  // The comparison covers the whole array, so it also proves that no profile was asked to quit and
  // that the program did not exit.
  expect(steps).toEqual(told)
})

test('a download counts as ready once it is staged, and never when that failed', async () => {
  const { updater, announce } = createQuietUpdater()
  // Every call to stage adds a promise of its own, which lets the test settle each staging when
  // and how it likes.
  const stagings: PromiseWithResolvers<'staged' | 'stopped' | Error>[] = []
  const updateStager: UpdateStager = {
    // push returns the new length, so one less is the index of the entry just added: the first
    // call gives 1 and reads entry 0.
    stage: () => stagings[stagings.push(Promise.withResolvers()) - 1]!.promise,
    stop: () => stagings.at(-1)?.resolve('stopped'),
  }
  const { appUpdater, steps } = follow(updater, { updateStager })
  const download = (version: string) => {
    announce('available', { version })
    announce('downloaded', { version, downloadedFile: `/${version}` })
  }
  download('2.0.0')
  announce('downloaded', { version: '2.0.0', downloadedFile: '/2.0.0' })
  // The same version announced twice is staged once. While that runs the phase is preparing, not
  // ready.
  expect([stagings.length, appUpdater.status().download?.phase]).toEqual([1, 'preparing'])

  // The newer one takes its place, and the late answer of the first means nothing.
  download('2.1.0')
  expect(stagings).toHaveLength(2)
  // Staging still counts as downloading to the outside. Only the answer 'staged' makes the state
  // ready.
  expect(appUpdater.state()).toBe('downloading')
  // The size is in bytes: 5e6 is 5,000,000, which the message below shows as 5 MB.
  const full = new NoRoomError(5e6, '/opt')
  stagings[1]!.resolve(full)
  await vi.waitUntil(() => appUpdater.state() === 'idle')
  // Also to somebody who has not asked, but only once.
  expect(steps.at(-1)).toEqual(['error', 'The update needs 5 MB more of free space in /opt.', 'download'])
  // Remembers how much has been told, so that the slice below holds only what the second attempt
  // adds. The same lack of room is not reported again.
  const told = steps.length
  download('2.1.0')
  stagings[2]!.resolve(full)
  await vi.waitUntil(() => appUpdater.state() === 'idle')
  expect(steps.slice(told)).toEqual([['update-available', '2.1.0']])

  // Staging 0 belonged to 2.0.0, and 1 and 2 were the attempts at 2.1.0 that found no room, so
  // this one is number 3.
  download('2.1.0')
  stagings[3]!.resolve('staged')
  await vi.waitUntil(() => appUpdater.state() === 'ready')
  expect(steps.at(-1)).toEqual(['update-downloaded', { version: '2.1.0', requiresAdminInstall: false }])

  // A check that finds it again changes nothing.
  announce('available', { version: '2.1.0' })
  expect(appUpdater.status()).toMatchObject({ downloaded: true, version: '2.1.0', download: null })
})

test('only who asked hears how a check ended', async () => {
  const { updater, announce } = createQuietUpdater()
  const { appUpdater, steps } = follow(updater)
  // The comma expression announces the result and then returns null, so the outcome arrives both
  // as an event and as an answer.
  updater.check = async () => (announce('none'), null)
  await appUpdater.check({ isQuiet: true })
  expect(steps).toEqual([])
  await appUpdater.check()
  expect(steps).toEqual([['update-not-available']])
  // The failure is announced and thrown as well. The app updater turns it into an outcome instead
  // of rejecting, and a quiet check passes no event on.
  updater.check = async () => {
    const err = new Error('No network.')
    announce('error', err, 'check')
    throw err
  }
  expect(await appUpdater.check({ isQuiet: true })).toEqual({ outcome: 'failed' })
  expect(steps).toEqual([['update-not-available']])
  await appUpdater.check()
  expect(steps.at(-1)).toEqual(['error', 'No network.', 'check'])
})

// An armed update makes the mode 'update', otherwise it is 'self'. One profile that stays is
// enough to disarm the install, since it would still be running the old version.
test.for([
  { name: 'an update is ready', armed: true, mode: 'update', staying: ['b'], isArmed: false },
  { name: 'an update is ready and all agree', armed: true, mode: 'update', staying: [], isArmed: true },
  { name: 'none is', armed: false, mode: 'self', staying: ['b'], isArmed: false },
])('other profiles are asked to quit with the default one when $name', async ({ armed, mode, staying, isArmed }) => {
  const { logger, lines } = createRecordingLogger()
  const asked: unknown[] = []
  let stillArmed = armed
  await quitOtherProfilesOnQuit({
    running: ['a', 'b'],
    // Notes the arguments and then answers with the profiles that did not quit.
    quit: async (...question) => (asked.push(question), staying),
    installOnQuit: armed ? { disarm: () => void (stillArmed = false) } : null,
    log: logger,
  })
  // In the first case b stays, so disarm sets stillArmed to false. In the second nobody stays and
  // it remains true. In the third it was false from the start.
  expect([asked, stillArmed]).toEqual([[[['a', 'b'], mode]], isArmed])
  // Profiles that stay are logged in one line with their ids, and nothing is logged when all have
  // quit.
  expect(lines.map(({ fields }) => fields)).toEqual(staying.length > 0 ? [{ ids: staying }] : [])
})

test('profiles that an update ends are remembered until they run again', async () => {
  using folder = temporaryFolder()
  const { logger } = createRecordingLogger()
  const [work, home] = ['workwork01', 'homehome02']
  const opened: unknown[] = []
  // Real profiles with a scripted coordinator: home refuses to quit, and every request to open is
  // noted and granted. The note on disk has to be complete before quit is called.
  const profiles: Profiles = {
    ...createProfiles({ dataDir: folder.path, logger }),
    coordinator: {
      // This program may be killed from here on.
      quit: async () => (expect(remembered()).toEqual([work, home]), [home]),
      open: async (...request) => (opened.push(request), true),
    },
  }
  // Reads the file anew each time, so it shows what would survive a kill. The quit above may use
  // it because that runs only after this line.
  const remembered = () => readProfilesState(profiles.root).relaunchAfterUpdate
  const hooks = createProfileUpdateHooks({ profiles, log: logger })

  expect(await hooks.quitRunningProfiles([work, home], 'update')).toEqual([home])
  // Home never stopped, so it needs no relaunch and is taken off the list. Only work remains.
  expect(remembered()).toEqual([work])
  await hooks.relaunchProfilesAfterUpdate()
  // A profile that opened again is forgotten, so a later start does not open it once more.
  expect([opened, remembered()]).toEqual([[[work, { resume: true }]], []])
  profiles.dispose()
})

test('what the updater tells is logged as an error only when somebody could mend it', () => {
  const { logger, lines } = createRecordingLogger()
  const log = createUpdaterLogger(logger)
  // The code ENOTFOUND marks a failed name lookup, which counts as expected and so becomes a
  // warning. The second error carries no such code.
  const offline = Object.assign(new Error('fetch failed'), { code: 'ENOTFOUND' })
  const broken = new Error('bad feed')
  log.info('checked', { found: null }, 2)
  log.error(offline)
  log.error(broken, 'again')
  expect(lines.map(({ level, message, fields }) => [level, message, fields])).toEqual([
    ['info', 'checked', { details: [{ found: null }, 2] }],
    ['warn', 'fetch failed', { err: offline }],
    ['error', 'bad feed', { err: broken, details: ['again'] }],
  ])
})

// The program itself is 1.0.0. In the first case nothing newer is on offer, in the second 1.1.0 is
// still below the required 1.2.0, and in the third 1.2.0 just meets it.
test.for([
  { newest: '1.0.0', minimumVersion: '1.1.0', isRecovered: false },
  { newest: '1.1.0', minimumVersion: '1.2.0', isRecovered: false },
  { newest: '1.2.0', minimumVersion: '1.2.0', isRecovered: true },
])('data that needs $minimumVersion, with $newest on offer', async ({ newest, minimumVersion, isRecovered }) => {
  const { updater } = createQuietUpdater()
  const { logger, lines } = createRecordingLogger()
  const installed = vi.fn<() => Promise<void>>(async () => {})
  const current = '1.0.0'
  const onDownload = vi.fn<() => void>()
  Object.assign(updater, {
    feedVersion: newest,
    check: async () => (newest === current ? null : { version: newest }),
    install: installed,
  })
  expect(await recoverFromDowngrade(logger, { minimumVersion, updater, version: current, onDownload })).toBe(
    isRecovered,
  )
  // Number turns the expectation into a count: both functions ran once when the data was
  // recovered, and neither ran otherwise.
  expect([installed, onDownload].map(({ mock }) => mock.calls.length)).toEqual(Array(2).fill(Number(isRecovered)))
  const refusal = { currentVersion: current, minimumVersion, feedVersion: newest }
  // Comparing as JSON demands exactly these three fields in this order. The line with the versions
  // is logged only when recovery was not possible.
  expect(lines.some(({ fields }) => JSON.stringify(fields) === JSON.stringify(refusal))).toBe(!isRecovered)
})

test.for([
  ['linux', { kind: 'download' }, t('downgrade.newerVersionRequired', { recordedVersion: '2' })],
  ['darwin', { kind: 'download' }, t('downgrade.newerCopyMissing', { recordedVersion: '2' })],
  ['darwin', { kind: 'handoff', bundlePath: '/new' }, t('downgrade.newerCopy', { newerPath: '/new' })],
] as const)('on %s, with the recovery %j, the person reads what to do', ([platform, recovery, advice]) => {
  // The same lack of a newer copy is worded differently on macOS than on Linux, while a handoff
  // names the path of the copy that was found.
  const detail = downgradeDialogDetail(t, { recovery, platform, recordedVersion: '2', exePath: '/old' })
  expect(detail).toBe([t('downgrade.detail'), advice, t('downgrade.runningFrom', { exePath: '/old' })].join('\n\n'))
})

test('who wants the newer version that lies on this computer gets it as soon as this one has ended', async () => {
  using folder = temporaryFolder({
    'release.json': '{"version":"2.0.0"}',
    'app/main.js': "require('node:fs').writeFileSync(__dirname + '/started', '')",
  })
  // The link puts the running Node binary inside that folder, so the version there can really be
  // started. The junction type matters only on Windows, where it needs no special rights.
  symlinkSync(dirname(process.execPath), join(folder.path, 'bin'), 'junction')
  const exePath = join(folder.path, 'bin', basename(process.execPath))
  const complaint = vi.spyOn(console, 'error').mockReturnValue()
  const shell = {
    app: { exePath: '/old', exit: async () => {} },
    dialog: { message: async () => 0 },
    updater: null,
  } as unknown as Shell
  // The exit of this shell ends nothing, so the listener that starts the newer version would not
  // run yet. Noting the present listeners makes the added one recognisable.
  const others = new Set(process.listeners('exit'))
  await refuseNewerData(
    { recordedVersion: '2.0.0', minimumVersion: '2.0.0', exePath },
    { shell, version: '1.0.0', logger: createRecordingLogger().logger },
  )
  complaint.mockRestore()
  const [onExit] = process.listeners('exit').filter((listener) => !others.has(listener))
  // Taken off before it is called by hand, or it would start the program again when the test
  // process ends.
  process.off('exit', onExit!)
  onExit!(0)
  await expect.poll(() => existsSync(join(folder.path, 'app/started'))).toBe(true)
})
