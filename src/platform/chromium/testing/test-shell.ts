import { temporaryFolder } from '#test/kit/folders.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Page } from '#platform/page.ts'
import type { Shell } from '#platform/shell.ts'
import { createChromiumShell } from '../chromium-shell.ts'

/** Keeps what was logged, since a quiet log is part of what a test may expect. */
export function createTestLogger(lines: string[] = []): ScopedLogger {
  const log = (message: string, fields?: object) => void lines.push(`${message} ${JSON.stringify(fields ?? {})}`)
  const logger: ScopedLogger = {
    scope: 'test',
    error: log,
    warn: log,
    info: () => {},
    debug: () => {},
    child: () => logger,
    withFields: () => logger,
    flush: async () => {},
    diagnostics: () => ({ writable: true }),
    getLogPath: () => '',
    clear: async () => {},
  }
  return logger
}

export interface TestShell {
  shell: Shell
  complaints: string[]
  end(): Promise<void>
}

/** A shell with a folder of its own; every local address shows the page that belongs to its path. */
export function createTestShell(pages: Record<string, string>): TestShell {
  const folder = temporaryFolder()
  const complaints: string[] = []
  const shell = createChromiumShell({
    version: '1.0.0',
    logger: createTestLogger(complaints),
    argv: ['node', 'main.js', `--user-data-dir=${folder.path}`],
    async servePage(pathname, response) {
      const page = pages[pathname]
      response.writeHead(page === undefined ? 404 : 200, { 'Content-Type': 'text/html; charset=utf-8' }).end(page)
    },
  })
  return {
    shell,
    complaints,
    async end() {
      await shell.stop()
      folder.remove()
    },
  }
}

/** Runs an expression in a page as a person's action would; rejects with what it throws. */
export async function evaluate(page: Page, expression: string): Promise<unknown> {
  const answer = (await page.devtools.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  })) as { result: { value?: unknown }; exceptionDetails?: { exception?: { description?: string } } }
  if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description)
  return answer.result.value
}
