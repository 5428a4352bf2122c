/*
 * Runs the desktop's real windows on a back end inside the test's own process and lets tests look
 * into the pages. A `describe` calls `shareTestScreen` first, since windows need its screen and
 * the built pages. A test then hands a back end and its folder to `startTestDesktop` and polls the
 * windows with `see` and `interfaceOf`. When the test finishes the shell is stopped, and a failed
 * test first prints what its windows and the log show.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { inspect } from 'node:util'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { sourceChannel } from '#backend/server/lifecycle/runtime-options.ts'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { hostScriptFile, pagesFolder } from '#server/built-files.ts'
import { printPageReports, type PageReport } from '#test/kit/page-report.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { welcomedSettings } from '#test/kit/welcomed-profile.ts'
import { prepareDist } from '../../../scripts/build/prepare.ts'
import packageJson from '../../../package.json' with { type: 'json' }
import { createDesktop } from '../desktop.ts'
import { createShellState } from '../windows/shell-state.ts'

/**
 * For polls that wait on a page, an agent or another process, where the short default of
 * `expect.poll` would give up too early.
 */
export const patiently = { timeout: 60_000 }

/** The tests of a `describe` get a desktop of their own, and the pages as they are built now. */
export function shareTestScreen(): void {
  // Does nothing until the screen is open, so `afterAll` can call it even if `openTestScreen`
  // failed.
  let close = () => {}
  beforeAll(async () => {
    close = await openTestScreen()
    await prepareDist()
  }, 300_000)
  afterAll(() => close())
}

interface TestDesktopOptions {
  /** Starts also what waits for the first paint. */
  isPainted?: boolean
  /** Further switches of the browser. */
  switches?: readonly string[]
}

/** The real windows and pages on a back end of this process. */
export async function startTestDesktop(
  root: BackendRoot,
  folder: string,
  { isPainted = false, switches = [] }: TestDesktopOptions = {},
) {
  // Written before the desktop exists, so the first page already finds these settings.
  for (const [key, value] of Object.entries(welcomedSettings)) root.db.setSetting(key, value)
  const { logger, lines } = createRecordingLogger()
  const shell = createChromiumShell({
    version: '1.0.0',
    logger,
    argv: ['node', 'main.js', `--user-data-dir=${join(folder, 'desktop')}`],
    servePage: (path, response) => serveStaticUi(pagesFolder, path, { headers: {} }, response, { compress: false }),
  })
  // `appendSwitch` gets the name without its dashes: `--lang=de` becomes `lang=de`. It has to
  // happen before `shell.start`.
  for (const each of switches) shell.app.appendSwitch(each.replace(/^--/, ''))
  // Registered before the desktop is created, so the shell is stopped even if that fails. The
  // report comes before the stop, because it takes pictures of windows that are still open.
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') printPageReports(task.name, await reportWindows(shell, lines))
    await shell.stop()
  })
  // Without `isPainted`, `afterStart` never settles, so whatever waits for it, such as the tray,
  // stays off for the whole test.
  const desktop = await createDesktop({
    shell,
    root,
    state: createShellState(),
    logger,
    mark() {},
    afterStart: isPainted ? Promise.resolve() : new Promise(() => {}),
    bridgeScript: readFileSync(hostScriptFile, 'utf8'),
    program: { version: packageJson.version, channel: sourceChannel, release: null },
  })
  // Starts without a window; a test opens its own, for instance with `windows.showMain()`.
  await shell.start({ background: true })
  const registry = desktop.state.windowState!
  return { ...desktop, lines, registry, stored: registry.restoreWindows(randomUUID)?.set.windows ?? [] }
}

/** The pages' own complaints stand in the log of the desktop. */
async function reportWindows(shell: Shell, lines: RecordedLine[]): Promise<PageReport[]> {
  // A picture that fails becomes undefined, so one broken window doesn't cost the report of the
  // others.
  const windows = await Promise.all(
    shell.windows().map(async ({ page }) => ({
      address: page.url,
      complaints: [],
      picture: await page.capture().then(
        ({ png }) => Buffer.from(png),
        () => undefined,
      ),
    })),
  )
  const complaints = lines.filter(({ level }) => level === 'error' || level === 'warn').map((line) => inspect(line))
  return [...windows, { address: 'The log of the desktop', complaints }]
}

/** A back end whose agent wants a permission when it is told to ask. */
export function openAskingAgent() {
  // The prompt `Ask` makes the agent call a tool that needs a permission. Tests start it as
  // `custom:a`, after the id `a` below.
  const agent = scriptedAgent({ prompts: { Ask: [{ do: 'tool', call: { title: 'Delete it' }, permission: {} }] } })
  const { root, folder } = openTestBackend()
  const { command, args } = agent
  const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  root.settingsWriter.set(customAgentsKey, JSON.stringify(agents))
  root.db.addTrustedFolder(agent.folder, null)
  return { root, folder, agent, [Symbol.dispose]: () => agent[Symbol.dispose]() }
}

/**
 * Evaluates the expression anew on each try. The result is an assertion that has to be awaited, or
 * the test runs on without it.
 */
export const see = ({ page }: ShellWindow, expression: string) =>
  expect.poll(() => evaluate(page, expression), patiently)

export const interfaceOf = (window: ShellWindow) =>
  see(window, `!!document.querySelector('[data-app-shell]')`).toBe(true)
