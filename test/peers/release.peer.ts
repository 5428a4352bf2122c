import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  createReadStream,
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import type { UpdateStatus } from '#contract/desktop-channels/updates.ts'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { packedLayersFolder } from '#backend/remote/install/source/build-source.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import type { Peer } from './run.ts'

const checkout = fileURLToPath(new URL('../../', import.meta.url))
const patientMs = 120_000

/** Packs the present sources under two versions, from a copy that others don't change meanwhile. */
function packReleases(folder: string, feed: string, versions: readonly string[]): void {
  const copy = join(folder, 'sources')
  const key = join(folder, 'key.pem')
  writeFileSync(key, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }))
  const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', '-z'], {
    cwd: checkout,
    encoding: 'utf8',
  })
  for (const file of files.split('\0').filter((name) => name && existsSync(join(checkout, name)))) {
    mkdirSync(dirname(join(copy, file)), { recursive: true })
    cpSync(join(checkout, file), join(copy, file))
  }
  symlinkSync(join(checkout, 'node_modules'), join(copy, 'node_modules'))
  // Other systems' packages come from a registry, which takes minutes.
  const targets = join(checkout, '.cache/targets')
  mkdirSync(targets, { recursive: true })
  mkdirSync(join(copy, '.cache'))
  symlinkSync(targets, join(copy, '.cache/targets'))
  const facts = JSON.parse(readFileSync(join(copy, 'package.json'), 'utf8')) as object
  for (const version of versions) {
    writeFileSync(join(copy, 'package.json'), JSON.stringify({ ...facts, version }))
    const env = { ...process.env, ORVANE_RELEASE_KEY: key, ORVANE_UPDATE_FEED_URL: feed }
    const { status } = spawnSync(process.execPath, ['scripts/run.js', 'release', join(folder, version)], {
      cwd: copy,
      env,
      stdio: 'inherit',
    })
    assert.equal(status, 0)
  }
  rmSync(copy, { recursive: true })
}

/** The first page of the instance that uses a data folder. */
async function findPage(dataDir: string): Promise<Page> {
  const portFile = join(dataDir, 'browser/DevToolsActivePort')
  const connect = async () => {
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
  await page.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
  return page
}

const evaluate = <Answer>(page: Page, member: string, ...args: unknown[]) =>
  page.evaluate(`${member}(...${JSON.stringify(args)})`) as Promise<Answer>

async function updateDuringToolCall(): Promise<void> {
  using folder = temporaryFolder()
  const port = await findFreePort()
  const [before, after] = ['0.9.1', '0.9.2'] as const
  packReleases(folder.path, `http://127.0.0.1:${port}/feed.json`, [before, after])
  /** Where downloads have begun. */
  const starts: number[] = []
  const maker = createServer(({ url, headers }, response) => {
    const path = join(folder.path, after, url!)
    if (!url!.endsWith('.gz')) return void createReadStream(path).pipe(response)
    const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? '')?.[1] ?? 0)
    const { size } = statSync(path)
    starts.push(start)
    const range = { 'content-range': `bytes ${start}-${size - 1}/${size}` }
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': size - start, ...(start > 0 && range) })
    // The first connection breaks off in the middle.
    const end = starts.length === 1 ? Math.floor(size / 2) : size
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
  if (hasOwnDisk) execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=2g', 'tmpfs', apps])
  using _disk = {
    [Symbol.dispose]() {
      if (hasOwnDisk) execFileSync('umount', ['--lazy', apps])
    },
  }
  execFileSync('tar', ['-xzf', join(folder.path, before, `orvane-${before}-linux-x64.tar.gz`), '-C', apps])
  const root = join(apps, 'orvane')
  for (const key of ['linux-x64', 'linux-arm64']) {
    const manifest = `orvane-server-${before}-${key}.manifest.json`
    assert(existsSync(join(root, 'current', packedLayersFolder, manifest)), manifest)
  }
  console.log('  a release brings the servers for hosts with Linux')
  const browserFile = join(folder.path, 'browser')
  writeFileSync(browserFile, `#!/bin/sh\nexec ${findBrowser()} --remote-debugging-port=0 "$@"\n`)
  chmodSync(browserFile, 0o755)
  const closeScreen = await openTestScreen()
  try {
    // A person's machine: nothing of the checkout, and no Node.js, is on the path.
    const kept = ['DISPLAY', 'DBUS_SESSION_BUS_ADDRESS', 'XDG_RUNTIME_DIR']
    const noEnv = Object.fromEntries(Object.keys(process.env).map((name) => [name, undefined]))
    const env = Object.fromEntries(kept.map((name) => [name, process.env[name]]))
    await using _program = await startProgram({
      command: join(root, 'orvane'),
      args: [`--user-data-dir=${dataDir}`],
      cwd: '/',
      env: {
        ...noEnv,
        ...env,
        HOME: folder.path,
        PATH: '/usr/bin:/bin',
        ORVANE_BROWSER: browserFile,
        ORVANE_AGENTS: 'none',
      },
    })
    const page = await findPage(dataDir)
    console.log('  a release starts in a window, from any folder')

    const work = await evaluate<ProfileRecord>(page, '__native.profiles.create', {
      name: 'Work',
      color: null,
      from: { kind: 'empty' },
    })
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

    await new Promise<void>((resolve) => maker.listen(port, '127.0.0.1', resolve))
    const resize = (bytes: number) => execFileSync('mount', ['-o', `remount,size=${bytes}`, apps])
    if (hasOwnDisk) {
      const { blocks, bfree, bsize } = statfsSync(apps)
      resize((blocks - bfree) * bsize + 50e6)
      await evaluate(page, '__native.updater.check')
      const sentence = page.getByText(/The update needs \d+ MB more of free space in /).first()
      console.log(`  on a full disk it says: ${await sentence.innerText({ timeout: patientMs })}`)
      const { downloaded, download } = await evaluate<UpdateStatus>(page, '__native.updater.getStatus')
      assert.deepEqual({ downloaded, download }, { downloaded: false, download: null })
      resize(4e9)
    }
    assert.deepEqual(await evaluate(page, '__native.updater.check'), { outcome: 'update-found' })
    const restart = page.getByRole('button', { name: 'Restart to update' })
    await restart.click({ timeout: patientMs })
    assert.equal(starts.length, 2)
    assert(starts[1]! > 0)
    console.log('  a download that broke off goes on from there')
    const question = page.getByRole('alertdialog')
    await question.getByText('This also quits the profile Work.').waitFor()
    console.log(`  it asks: ${(await question.innerText()).replaceAll('\n', ' ')}`)
    await question.getByRole('button').last().click()

    await waitUntil(() => readlinkSync(join(root, 'current')).endsWith(after), { what: 'the new version' })
    for (const dir of [dataDir, workDir]) {
      const isUpdated = async () =>
        (await readProcessTable()).some(({ args }) => args.includes('current/app/main.js') && args.includes(dir))
      await waitUntil(isUpdated, { what: `the new version on ${dir}`, timeoutMs: patientMs })
    }
    const [updated] = await Promise.all([findPage(dataDir), findPage(workDir)])
    const { restart: phase } = await evaluate<UpdateStatus>(updated, '__native.updater.getStatus')
    assert.equal(phase.phase, 'idle')
    console.log('  both profiles return on the new version')
    assert.equal(await updated.getByText('The first version of Orvane').count(), 0)
    console.log('  which shows no notes of an older one')

    await updated.evaluate(`location.hash = '#/dashboard?session=${sessionId}'`)
    await updated.getByText('After the update: {"total":0}').waitFor({ timeout: patientMs })
    assert(await isProcessAlive(pid))
    console.log('  and the agent worked on through it')
  } finally {
    maker.closeAllConnections()
    maker.close()
    endProcessesNaming(folder.path)
    closeScreen()
  }
}

export default {
  what: 'a packed release runs anywhere, and updates itself while an agent works and a second profile is open',
  run: updateDuringToolCall,
} satisfies Peer
