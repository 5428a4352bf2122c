/*
 * Runs the updater against installations on disk and the local server of `createTestReleases`,
 * from the check to the link that decides which version starts. Within the test process,
 * `openTestUpdater` plays the app: it records events and relaunches, and `quit` runs what the
 * updater registered for the end. Where an update must be killed or run beside another, the tests
 * start `update-program.ts` as a process of its own. Opening a second updater on the same
 * `releases` plays a later run, as the installation and the downloads stay on disk.
 * `startedVersion` then follows `current` and asks the program itself which version it is.
 */
import { generateKeyPairSync } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import { openInstallation } from './installation.ts'
import { createTestReleases, startedVersion, type TestReleases } from './testing/test-releases.ts'
import { createUpdater } from './updater.ts'

// One test replaces the timers. Left in place, they would stop the waits of the tests after it.
afterEach(() => void vi.useRealTimers())

const updateProgram = fileURLToPath(new URL('testing/update-program.ts', import.meta.url))

function openTestUpdater({ release, data }: TestReleases, request = fetch) {
  const ends: (() => Promise<unknown>)[] = []
  const relaunches: unknown[] = []
  const told: unknown[][] = []
  const updater = createUpdater({
    release,
    app: {
      path: () => data,
      onExit: (end) => void ends.push(end),
      relaunch: (command) => void relaunches.push(command),
      switchValue: () => '/data of mine',
    },
    feed: release.feed,
    openFetch: async () => request,
  })
  updater.autoDownload = false
  for (const event of ['available', 'none', 'verifying', 'downloaded', 'error'] as const) {
    updater.on(event, (...details) => void told.push([event, ...details]))
  }
  // Reads `ends` when it is called, so it also runs what was registered late, such as during a
  // download.
  return { updater, relaunches, told, quit: () => Promise.all(ends.map((end) => end())) }
}

// The launcher of Windows is another one, and no test here has run there.
describe.skipIf(process.platform === 'win32')('an installed Orvane', () => {
  test('takes a newer version, which starts in its place once it has ended', async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    const { updater, told, relaunches, quit } = openTestUpdater(releases)

    expect(await updater.check()).toEqual({ version: '1.1.0' })
    await updater.download()
    await updater.stage()
    expect(startedVersion(releases.root)).toBe('1.0.0')
    await updater.install(['--resume'])
    expect(startedVersion(releases.root)).toBe('1.1.0')
    expect(relaunches).toEqual([
      {
        path: join(releases.root, 'current/bin/node'),
        args: [join(releases.root, 'current/app/main.js'), '--user-data-dir=/data of mine', '--resume'],
      },
    ])
    const downloadedFile = join(releases.data, 'updates/1.1.0.tar.gz')
    expect(told).toEqual([
      ['available', { version: '1.1.0' }],
      ['verifying'],
      ['downloaded', { version: '1.1.0', downloadedFile }],
    ])
    await quit()
    // Programs of the old version still run, and load more of it.
    expect(readdirSync(join(releases.root, 'versions')).toSorted()).toEqual(['1.0.0', '1.1.0'])
    expect(existsSync(downloadedFile)).toBe(false)
  })

  test('a version that is ready takes its place at the end, unless that was switched off', async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    // The order matters: both rounds share one installation, and after a switch to 1.1.0 the round
    // that expects 1.0.0 would fail.
    for (const [installOnQuit, expected] of [
      [false, '1.0.0'],
      [true, '1.1.0'],
    ] as const) {
      const { updater, quit } = openTestUpdater(releases)
      updater.installOnQuit = installOnQuit
      await updater.check()
      await updater.download()
      await updater.stage()
      await quit()
      expect(startedVersion(releases.root)).toBe(expected)
    }
    // The second time it was there already.
    expect(releases.requests.filter((url) => url.endsWith('.gz'))).toHaveLength(1)
  })

  // An `outcome` of null means that `check` offers nothing, as for 1.0.0 or 0.9.9 beside an
  // installed 1.0.0. The others must fail with the message given, at whichever step notices.
  test.for([
    { name: 'of its own version', outcome: null, version: '1.0.0' },
    { name: 'of an older one', outcome: null, version: '0.9.9' },
    {
      name: 'signed by a stranger',
      outcome: 'The update feed is not signed by the maker of this Orvane.',
      key: generateKeyPairSync('ed25519').privateKey,
    },
    {
      name: 'with a changed byte',
      outcome: 'What was downloaded is not what the maker of this Orvane has signed.',
      change: (file: string) => appendFileSync(file, '!'),
    },
    {
      name: 'that calls itself otherwise',
      outcome: 'The update names itself 0.1.0 and not 1.1.0.',
      saidVersion: '0.1.0',
    },
  ])('takes no package $name', async ({ outcome, version = '1.1.0', name: _, ...publication }) => {
    using releases = await createTestReleases()
    await releases.publish({ version, ...publication })
    const { updater } = openTestUpdater(releases)
    const update = async () => {
      if (!(await updater.check())) return null
      // There is no call of `stage` here: `install` has to do that work when it was left out.
      await updater.download()
      return updater.install([])
    }
    expect(await update().catch((err: Error) => err.message)).toBe(outcome)
    expect(startedVersion(releases.root)).toBe('1.0.0')
    expect(readdirSync(join(releases.root, 'versions'))).toEqual(['1.0.0'])
  })

  test('a disk without room for an update is not filled with it', async () => {
    using releases = await createTestReleases()
    // The feed claims a petabyte for a package that is tiny. The claim alone has to stop the
    // download, before the package is asked for.
    await releases.publish({ version: '1.1.0', bytes: 1e15 })
    const { updater } = openTestUpdater(releases)
    await updater.check()
    await expect(updater.download()).rejects.toThrow(/^The update needs \d+ MB more of free space in /)
    expect(releases.requests).toEqual(['/feed.json'])
  })

  test('a download that breaks off goes on from there, also in a later run', async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    // For now each request brings at most 100 bytes. The first leaves 100, the next goes on at 100
    // and leaves 200, and the third asks from 200 and gets nothing.
    releases.stallAfter(100)
    const downloads = join(releases.data, 'updates')
    const held = () => {
      const [partial] = readdirSync(downloads).filter((name) => name.endsWith('.partial'))
      return partial ? statSync(join(downloads, partial)).size : 0
    }
    // The promise is put in an object, or `await start()` would wait for the download to end. Its
    // failure becomes a text, so that no rejection stays without a handler meanwhile.
    const start = async () => {
      const { updater } = openTestUpdater(releases)
      await updater.tidyUp()
      await updater.check()
      return {
        updater,
        outcome: updater.download().then(
          () => 'whole',
          (err: Error) => err.message,
        ),
      }
    }
    const first = await start()
    await waitUntil(() => held() === 100, { what: 'some bytes' })
    releases.breakOff()
    await waitUntil(() => held() === 200, { what: 'more of them' })
    // Nothing came since.
    releases.stallAfter(0)
    // Cut after `stallAfter(0)`, as the next request would otherwise bring 100 more bytes.
    releases.breakOff()
    await waitUntil(() => releases.ranges.length === 2, { what: 'another try' })
    releases.breakOff()
    expect(await first.outcome).toMatch(/^The connection to 127\.0\.0\.1:\d+ broke off\.$/)

    releases.stallAfter(undefined)
    const second = await start()
    expect(await second.outcome).toBe('whole')
    // The second 200 is the later run, which goes on from the partial file of the first.
    expect(releases.ranges).toEqual([100, 200, 200])
    await second.updater.install([])
    expect(startedVersion(releases.root)).toBe('1.1.0')
  })

  test('a check ends though the connection broke off without a word', async () => {
    using releases = await createTestReleases()
    const { promise: isAsked, resolve: asked } = Promise.withResolvers<void>()
    // Never answers, and rejects when its signal is aborted, as `fetch` does.
    const { updater } = openTestUpdater(releases, (_address, options) => {
      asked()
      const { signal } = options!
      return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)))
    })
    // Replaced before `check` sets its timer, which would otherwise be a real one and not follow
    // `advanceTimersByTime`.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const outcome = updater.check().catch((err: Error) => err.message)
    await isAsked
    vi.advanceTimersByTime(60_000)
    expect(await outcome).toMatch(/^127\.0\.0\.1:\d+ does not answer\.$/)
  })

  test('a file that changed after its download is not unpacked, and is fetched anew', async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    const download = async () => {
      const { updater } = openTestUpdater(releases)
      await updater.check()
      await updater.download()
      return { updater, downloads: releases.requests.filter((url) => url.endsWith('.gz')).length }
    }
    // The elements are evaluated in order, each `await` included: the second run finds the file of
    // the first, so the count stays 1.
    expect([(await download()).downloads, (await download()).downloads]).toEqual([1, 1])
    const { updater } = await download()
    // The file changes after `download` has finished with it, so the hash that `add` takes before
    // unpacking has to notice.
    appendFileSync(join(releases.data, 'updates/1.1.0.tar.gz'), '!')
    await expect(updater.install([])).rejects.toThrow('The downloaded update is damaged.')
    expect(startedVersion(releases.root)).toBe('1.0.0')
    const next = await download()
    await next.updater.install([])
    expect([next.downloads, startedVersion(releases.root)]).toEqual([2, '1.1.0'])
  })

  test.for(['while it downloads', 'while the new version is tried', 'before the new version is put in place'] as const)(
    'starts, and updates after all, when it is killed %s',
    async (moment) => {
      using releases = await createTestReleases()
      await releases.publish({ version: '1.1.0' })
      const hold = join(releases.folder, 'hold')
      const start = (env: NodeJS.ProcessEnv) =>
        startProgram({
          command: process.execPath,
          args: [updateProgram, JSON.stringify(releases.release), releases.data],
          env,
        })

      if (moment === 'while it downloads') releases.stallAfter(100)
      if (moment === 'while the new version is tried') writeFileSync(hold, '')
      {
        // Both variables are set for each moment. Without a file at `hold` the trial passes at
        // once, and the program then waits after `staged` to be killed.
        await using first = await start({ TEST_HOLD: hold, TEST_STOP_STAGED: '1' })
        if (moment === 'while it downloads') {
          const downloads = join(releases.data, 'updates')
          const isBegun = () =>
            existsSync(downloads) && readdirSync(downloads).some((name) => statSync(join(downloads, name)).size === 100)
          await waitUntil(isBegun, { what: 'some bytes' })
        } else if (moment === 'while the new version is tried') {
          // The tried program itself writes `held`, so the kill falls into its trial.
          await waitUntil(() => readFileSync(hold, 'utf8') === 'held', { what: 'the trial' })
        } else await first.waitForOutput(/staged/)
        await first.kill()
      }
      expect(startedVersion(releases.root)).toBe('1.0.0')

      releases.stallAfter(undefined)
      // As after a kill between the two calls that replace the link.
      symlinkSync('versions/1.1.0', join(releases.root, 'current.next'))
      // `switchTo` has to delete the leftover `current.next` first, or making its own link would
      // fail because the name is taken. Without `TEST_HOLD` the trial passes even where the hold
      // file still lies there.
      await using second = await start({})
      await second.waitForOutput(/done/)
      expect(startedVersion(releases.root)).toBe('1.1.0')
      expect(readdirSync(join(releases.root, 'versions')).toSorted()).toEqual(['1.0.0', '1.1.0'])
    },
  )

  test('two Orvanes with data of their own update the installation that they share', async () => {
    using releases = await createTestReleases()
    await releases.publish({ version: '1.1.0' })
    const hold = join(releases.folder, 'hold')
    writeFileSync(hold, '')
    const start = (data: string, env: NodeJS.ProcessEnv) =>
      startProgram({
        command: process.execPath,
        args: [updateProgram, JSON.stringify(releases.release), join(releases.folder, data)],
        env,
      })
    // Stays in the trial, with a `.new-` folder that bears its own pid, while the other Orvane
    // puts 1.1.0 in place.
    await using slow = await start('mine', { TEST_HOLD: hold })
    await waitUntil(() => readFileSync(hold, 'utf8') === 'held', { what: 'the trial of the new version' })
    await using quick = await start('of-work', {})
    await quick.waitForOutput(/done/)
    // A third one starts meanwhile.
    await openInstallation(releases.release).removeOld(async () => true)
    // Until here the trial was held, so `removeOld` met an unfinished folder whose process lives
    // and had to spare it. Now `slow` goes on, finds the marked version there and keeps it.
    rmSync(hold)
    await slow.waitForOutput(/done/)
    expect(startedVersion(releases.root)).toBe('1.1.0')
    expect(readdirSync(join(releases.root, 'versions')).toSorted()).toEqual(['1.0.0', '1.1.0'])
  })

  test('an update that waited for the end is not put in the place of a newer one', async () => {
    using releases = await createTestReleases()
    const openStaged = async (version: string) => {
      await releases.publish({ version })
      const opened = openTestUpdater({ ...releases, data: join(releases.folder, version) })
      await opened.updater.check()
      await opened.updater.download()
      await opened.updater.stage()
      return opened
    }
    const waiting = await openStaged('1.1.0')
    await (await openStaged('1.2.0')).updater.install(null)
    // `switchTo` compares first: `current` is at 1.2.0, so the late switch to 1.1.0 returns
    // without touching the link.
    await waiting.quit()
    expect(startedVersion(releases.root)).toBe('1.2.0')
  })

  test('versions go when nobody has needed them for weeks, but never the previous one', async () => {
    using releases = await createTestReleases('5.0.0')
    const day = 24 * 60 * 60_000
    const now = Date.now()
    const versions = join(releases.root, 'versions')
    // The modification time says when a version was replaced. 4.0.0 is the latest of those not
    // needed and stays, though its 20 days exceed the 14 of `keptMs`. 3.0.0 and 1.0.0 go, and
    // 2.0.0 stays because it is reported as in use.
    for (const [version, daysAgo] of Object.entries({ '4.0.0': 20, '3.0.0': 30, '2.0.0': 40, '1.0.0': 50 })) {
      mkdirSync(join(versions, version))
      utimesSync(join(versions, version), new Date(), new Date(now - daysAgo * day))
    }
    // The name holds no pid followed by a dash, so no process counts as its owner and it is
    // deleted. `removed` does not list it.
    mkdirSync(join(versions, '.new-6.0.0'))
    const installation = openInstallation(releases.release)
    const removed = await installation.removeOld(async (folder) => folder.endsWith('2.0.0'), now)
    expect(removed).toEqual(['3.0.0', '1.0.0'])
    expect(readdirSync(versions).toSorted()).toEqual(['2.0.0', '4.0.0', '5.0.0'])
  })
})
