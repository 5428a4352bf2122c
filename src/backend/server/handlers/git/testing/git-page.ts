import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { ConnectionRole } from '#common/server/access.ts'
import { readErrorAnswer } from '#common/server/coded-error.ts'
import { clientIdHeader } from '#common/server/http.ts'
import type { BackendEventPayloads } from '#contract/events.ts'
import { createRequestClient } from '#contract/requests/calls.ts'
import { buildRequestCall } from '#contract/requests/http.ts'
import { startTestServer } from '#backend/server/testing/test-backend.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'

/**
 * Opens a real server with one trusted repository, and a page that sends requests over HTTP. All of it ends with the
 * test.
 */
export async function openGitPage(files?: Files, { settles = false } = {}) {
  const repository = await createRepository(files)
  onTestFinished(() => repository[Symbol.dispose]())
  const { root, signIn, lines, folder } = await startTestServer({}, {}, { settles })
  const { id: repoId } = root.db.addRepo({ path: repository.path, name: 'repository', trusted: true })

  function connect(role: ConnectionRole, clientId?: string) {
    const page = signIn(role)
    return createRequestClient('http', async ({ entry }, args) => {
      const { path, ...call } = buildRequestCall(entry, args)
      const response = await page.request(path, { ...call, headers: clientId ? { [clientIdHeader]: clientId } : {} })
      const text = await response.text()
      if (!response.ok) throw readErrorAnswer(response.status, text)
      return text ? JSON.parse(text) : undefined
    })
  }

  /** Answers a list to which every such event is added from now on. */
  function record<Name extends keyof BackendEventPayloads>(name: Name): BackendEventPayloads[Name][] {
    const seen: BackendEventPayloads[Name][] = []
    root.events.on(name, (payload) => seen.push(payload as BackendEventPayloads[Name]))
    return seen
  }

  const { git, app } = connect('owner', 'test-page')
  return { root, lines, folder, repository, path: repository.path, repoId, git, app, connect, record }
}

/** `openGitPage` with a back end that also does what it normally does by itself a few seconds after its start. */
export const openSettlingGitPage = () => openGitPage(undefined, { settles: true })

export function installHook({ path }: TestRepository, name: string, script: string): void {
  writeFiles(path, { [`.git/hooks/${name}`]: `#!/bin/sh\n${script}\n` })
  chmodSync(join(path, '.git/hooks', name), 0o755)
}

/** The code with which a request was refused, or `ok`. */
export const outcomeOf = (request: Promise<unknown>): Promise<unknown> =>
  request.then(
    () => 'ok',
    (err: Error & { code?: string }) => err.code ?? err.message,
  )
