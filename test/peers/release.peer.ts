/*
 * Packs three versions, unpacks the first and lets it update itself twice from a small server in
 * this process. The test has no inside access: it reaches each running instance through its
 * browser's debugging port, which `findPage` finds and `evaluate` uses. Every update ends the
 * browser, so a page has to be found anew after it. During the second update a second profile is
 * open and an agent is in the middle of a turn, and both must come through. Last, the updated
 * release works with a host over SSH.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  createReadStream,
  mkdirSync,
  readFileSync,
  readlinkSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { dirname, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import type { UpdateStatus } from '#contract/desktop-channels/updates.ts'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startSshHost } from '#test/kit/ssh-host.ts'
import { packVersions } from './release/pack-versions.ts'
import { addAndRemove } from './release/slow-host.ts'
import type { Peer } from './run.ts'

const patientMs = 120_000

/** The first page of the instance that uses a data folder. */
async function findPage(dataDir: string): Promise<Page> {
  const portFile = join(dataDir, 'browser/DevToolsActivePort')
  const connect = async () => {
    // The browser writes the port it has chosen on the first line of this file.
    const [port] = readFileSync(portFile, 'utf8').split('\n')
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  }
  const options = { what: `a page of ${dataDir}`, timeoutMs: patientMs }
  // The file may still be that of the browser that has just ended.
  const browser = await waitUntil(() => connect().catch(() => null), options)
  const pages = () => browser.contexts()[0]?.pages() ?? []
  const page = await waitUntil(
    () => pages().find((each) => each.url().startsWith(`${localOrigin}/index.html`)),
    options,
  )
  // Until this element is gone, the app has not taken over the page.
  await page.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
  return page
}

/**
 * Builds the call as source text, so `evaluate(page, 'a.b', 1, 'x')` runs `a.b(...[1,"x"])`.
 * Arguments have to survive JSON, where an `undefined` becomes `null`. The type of the answer is
 * only claimed, not checked.
 */
const evaluate = <Answer>(page: Page, member: string, ...args: unknown[]) =>
  page.evaluate(`${member}(...${JSON.stringify(args)})`) as Promise<Answer>

async function useRelease(): Promise<void> {
  using folder = temporaryFolder()
  await using host = await startSshHost()
  // Needed before packing, as the versions are packed with the address of their feed. The server
  // itself listens only later.
  const port = await findFreePort()
  const [earlier, before, after] = ['0.9.0', '0.9.1', '0.9.2'] as const
  packVersions(folder.path, `http://127.0.0.1:${port}/feed.json`, {
    [earlier]: 'earlier',
    [before]: 'present',
    [after]: 'present',
  })
  // The folder the server answers from. Setting it to `after` is what publishes the last version.
  let newest: string = before
  /** Where downloads have begun. */
  const starts: number[] = []
  const maker = createServer(({ url, headers }, response) => {
    const path = join(folder.path, newest, url!)
    if (!url!.endsWith('.gz')) return void createReadStream(path).pipe(response)
    // With `bytes=1000-` and a file of 5000 bytes, the answer is a 206 with 4000 bytes and the
    // range `bytes 1000-4999/5000`. Without such a header it is a 200 from byte 0.
    const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0)
    const { size } = statSync(path)
    starts.push(start)
    const range = { 'content-range': `bytes ${start}-${size - 1}/${size}` }
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': size - start, ...(start > 0 && range) })
    // The first connection for the last version breaks off in the middle.
    const end = newest === after && starts.length === 1 ? Math.floor(size / 2) : size
    // `end` is exclusive here but inclusive for the stream, hence the 1. The pipe must not end the
    // response by itself, because a cut download has to be destroyed: its header has promised more
    // bytes than were sent.
    createReadStream(path, { start, end: end - 1 })
      .on('end', () => (end < size ? response.destroy() : response.end()))
      .pipe(response, { end: false })
  })
  const dataDir = join(folder.path, 'data')
  welcomeProfile(dataDir)
  const apps = join(folder.path, 'my programs')
  mkdirSync(apps)
  // A disk of its own, which has room for one version until it grows.
  const hasOwnDisk = process.getuid?.() === 0
  if (hasOwnDisk) execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=4g', 'tmpfs', apps])
  // Disposed before `folder`, as it was declared after it, so the disk is detached before the
  // folder around it is cleared. `--lazy` lets that succeed even if something still uses the disk.
  using _disk = {
    [Symbol.dispose]() {
      if (hasOwnDisk) execFileSync('umount', ['--lazy', apps])
    },
  }
  execFileSync('tar', ['-xzf', join(folder.path, earlier, `orvane-${earlier}-linux-x64.tar.gz`), '-C', apps])
  const root = join(apps, 'orvane')
  const browserFile = join(folder.path, 'browser')
  // Port 0 lets the browser pick a free one, so several instances can run side by side. `findPage`
  // reads which it was.
  writeFileSync(browserFile, `#!/bin/sh\nexec ${findBrowser()} --remote-debugging-port=0 "$@"\n`)
  chmodSync(browserFile, 0o755)
  // The link `current` may already point to the new version while old processes still run. So for
  // each data folder it also waits for a main process whose executable lies in that version's
  // folder.
  const waitForVersion = async (version: string, ...dataDirs: string[]) => {
    await waitUntil(() => readlinkSync(join(root, 'current')).endsWith(version), {
      what: version,
      timeoutMs: patientMs,
    })
    for (const dir of dataDirs) {
      const isUpdated = async () => {
        const programs = (await readProcessTable()).filter(
          ({ args }) => args.includes('app/main.js') && args.includes(`--user-data-dir=${dir}`),
        )
        return programs.some(({ pid }) => readlinkSync(`/proc/${pid}/exe`).includes(`/${version}/`))
      }
      await waitUntil(isUpdated, { what: `${version} on ${dir}`, timeoutMs: patientMs })
    }
  }
  const closeScreen = await openTestScreen()
  try {
    // A person's machine: nothing of the checkout, and no Node.js, is on the path.
    const kept = ['DISPLAY', 'DBUS_SESSION_BUS_ADDRESS', 'XDG_RUNTIME_DIR']
    const { LD_PRELOAD, NSS_WRAPPER_PASSWD, NSS_WRAPPER_GROUP } = host.clientEnv
    // Names every variable of this process as `undefined`. The spreads and entries after it win,
    // so the order in `env` below matters.
    const noEnv = Object.fromEntries(Object.keys(process.env).map((name) => [name, undefined]))
    const env = Object.fromEntries(kept.map((name) => [name, process.env[name]]))
    await using _program = await startProgram({
      command: join(root, 'orvane'),
      args: [`--user-data-dir=${dataDir}`],
      cwd: '/',
      env: {
        ...noEnv,
        ...env,
        // For ssh, which looks there for the person's home.
        LD_PRELOAD,
        NSS_WRAPPER_PASSWD,
        NSS_WRAPPER_GROUP,
        HOME: folder.path,
        PATH: '/usr/bin:/bin',
        ORVANE_BROWSER: browserFile,
        ORVANE_AGENTS: 'none',
      },
    })
    const first = await findPage(dataDir)
    console.log('  a release starts in a window, from any folder')
    // Kept as the very string that is stored, so that it can be compared as it is after the
    // update.
    const draft = JSON.stringify('What was written before all updates')
    await evaluate(first, '__ipc.invoke', 'app.setSetting', 'test.earlier', draft)
    await new Promise<void>((resolve) => maker.listen(port, '127.0.0.1', resolve))
    await evaluate(first, '__native.updater.check')
    const isReady = async () => (await evaluate<UpdateStatus>(first, '__native.updater.getStatus')).downloaded
    await waitUntil(isReady, { what: 'the first update', timeoutMs: patientMs })
    // Its page goes before it can answer.
    await evaluate(first, '__native.updater.install').catch(() => {})
    await waitForVersion(before, dataDir)
    const page = await findPage(dataDir)
    const settings = await evaluate<{ key: string; value: string }[]>(page, '__ipc.invoke', 'app.getSettings')
    assert(settings.some(({ value }) => value === draft))
    console.log('  an earlier version updates itself to the present one')

    const work = await evaluate<ProfileRecord>(page, '__native.profiles.create', {
      name: 'Work',
      color: null,
      from: { kind: 'empty' },
    })
    // Each profile has a data folder of its own, and so its own browser and port file.
    const workDir = join(dataDir, 'profiles', work.id)
    await evaluate(page, '__native.profiles.open', work.id)
    await findPage(workDir)

    using agent = scriptedAgent()
    const agents = [
      {
        id: 'a',
        name: 'Scripted',
        command: process.execPath,
        args: [join(dirname(agent.command), 'agent.ts'), ...agent.args],
        env: {},
        kind: 'acp',
      },
    ]
    await evaluate(page, '__ipc.invoke', 'app.setSetting', customAgentsKey, JSON.stringify(agents))
    await evaluate(page, '__ipc.invoke', 'app.trustLocations', [{ kind: 'path', id: agent.folder }])
    // The first call waits up to 50 seconds and so holds the turn open while the update goes on.
    // The second is answered by the new version, and the last step puts that answer into the chat,
    // where the end of this test looks for it.
    const { sessionId } = (await evaluate(page, '__ipc.invoke', 'agent.startSession', {
      adapterId: 'custom:a',
      worktreePath: agent.folder,
      initialPrompt: promptOf(
        { do: 'call', tool: 'inbox_read', args: { waitSeconds: 50 } },
        // Nobody answers this one before the new version runs.
        { do: 'call', tool: 'approval_list' },
        { do: 'say', text: 'After the update: {answer}' },
      ),
    })) as { sessionId: string }
    const { pid } = await waitUntil(() => agent.received('session/prompt')[0], { what: 'the prompt' })

    // Downloads are counted anew from here, since the server cuts off the one that makes the count
    // 1.
    starts.length = 0
    const resize = (bytes: number) => execFileSync('mount', ['-o', `remount,size=${bytes}`, apps])
    if (hasOwnDisk) {
      const { blocks, bfree, bsize } = statfsSync(apps)
      // Leaves 50 MB beyond what is in use. With 1,000,000 blocks of 4096 bytes, 700,000 of them
      // free, the new size is 1,228,800,000 + 50,000,000 bytes.
      resize((blocks - bfree) * bsize + 50e6)
      newest = after
      await evaluate(page, '__native.updater.check')
      const sentence = page.getByText(/The update needs \d+ MB more of free space in /).first()
      console.log(`  on a full disk it says: ${await sentence.innerText({ timeout: patientMs })}`)
      // The lack of space must be noticed before anything is fetched, so no download may be under
      // way or done.
      const { downloaded, download } = await evaluate<UpdateStatus>(page, '__native.updater.getStatus')
      assert.deepEqual({ downloaded, download }, { downloaded: false, download: null })
      resize(4e9)
    }
    newest = after
    assert.deepEqual(await evaluate(page, '__native.updater.check'), { outcome: 'update-found' })
    const restart = page.getByRole('button', { name: 'Restart to update' })
    await restart.click({ timeout: patientMs })
    // Exactly two: the one that was cut and the one that went on. A download begun on the full
    // disk would have added another.
    assert.equal(starts.length, 2)
    assert(starts[1]! > 0)
    console.log('  a download that broke off goes on from there')
    const question = page.getByRole('alertdialog')
    await question.getByText('This also quits the profile Work.').waitFor()
    console.log(`  it asks: ${(await question.innerText()).replaceAll('\n', ' ')}`)
    // Agrees by taking the last button, whatever its label.
    await question.getByRole('button').last().click()

    await waitForVersion(after, dataDir, workDir)
    const [updated] = await Promise.all([findPage(dataDir), findPage(workDir)])
    // The new instance must not believe that it is still in the middle of a restart.
    const { restart: phase } = await evaluate<UpdateStatus>(updated, '__native.updater.getStatus')
    assert.equal(phase.phase, 'idle')
    console.log('  both profiles return on the new version')
    assert.equal(await updated.getByText('The first version of Orvane').count(), 0)
    console.log('  which shows no notes of an older one')

    await updated.evaluate(`location.hash = '#/dashboard?session=${sessionId}'`)
    await updated.getByText('After the update: {"total":0}').waitFor({ timeout: patientMs })
    // The same process id as before the update: the agent was kept, not started again.
    assert(await isProcessAlive(pid))
    console.log('  and the agent worked on through it')
    await addAndRemove(updated, host)
  } finally {
    // `close` alone would leave open connections running. By now `_program` has been disposed of,
    // as it belongs to the `try` block, and what is left with the folder's path in its command is
    // ended before the screen, the disk and the folder go.
    maker.closeAllConnections()
    maker.close()
    endProcessesNaming(folder.path)
    closeScreen()
  }
}

export default {
  what: 'a packed release runs anywhere, updates itself while an agent works, and serves other machines',
  run: useRelease,
} satisfies Peer
