import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { createChromiumShell } from '#platform/chromium/chromium-shell.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { hostScriptFile, pagesFolder } from '#server/built-files.ts'
import { createDesktop } from '../desktop.ts'
import { createShellState } from '../windows/shell-state.ts'

export const patiently = { timeout: 60_000 }

/** The real windows and pages on a back end of this process. What waits for the first paint starts only when asked for. */
export async function startTestDesktop(root: BackendRoot, folder: string, { isPainted = false } = {}) {
  const { logger, lines } = createRecordingLogger()
  const shell = createChromiumShell({
    version: '1.0.0',
    logger,
    argv: ['node', 'main.js', `--user-data-dir=${join(folder, 'desktop')}`],
    servePage: (path, response) => serveStaticUi(pagesFolder, path, { headers: {} }, response, { compress: false }),
  })
  onTestFinished(() => shell.stop())
  const desktop = await createDesktop({
    shell,
    root,
    state: createShellState(),
    logger,
    mark() {},
    afterFirstPaint: isPainted ? Promise.resolve() : new Promise(() => {}),
    bridgeScript: readFileSync(hostScriptFile, 'utf8'),
  })
  await shell.start({ background: true })
  const registry = desktop.state.windowState!
  return { ...desktop, lines, registry, stored: registry.restoreWindows(randomUUID)?.set.windows ?? [] }
}

export const see = ({ page }: ShellWindow, expression: string) =>
  expect.poll(() => evaluate(page, expression), patiently)

export const interfaceOf = (window: ShellWindow) =>
  see(window, `!!document.querySelector('[data-app-shell]')`).toBe(true)
