import { join } from 'node:path'
import { recordOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { codexHome } from '#backend/agents/adapters/codex/home.ts'
import type { ShellDialogs } from '#platform/dialogs.ts'
import type { Page } from '#platform/page.ts'

/** The server that a window shows, on another machine. */
export interface ImportTarget {
  /** What the person calls the connection. */
  name?: string
  /** Makes a request of the contract there, as the desktop. */
  request(method: `agent.${string}`, args: readonly unknown[]): Promise<unknown>
}

export interface CodexImportOptions {
  /** Also over a newer login there. */
  forceOverwrite?: boolean
  accountId?: string
}

export type ImportConsent = 'granted' | 'declined' | 'cooldown'

export interface CodexImportPorts {
  confirmImport: (target: ImportTarget) => Promise<ImportConsent>
  readFile: (path: string) => Promise<string>
}

const failure = (code: 'consent-cooldown' | 'declined' | 'transport', message: string) => new CodedError(code, message)

/** Takes the Codex login of this computer to the server that a window shows, if the person agrees. */
export async function importCodexLogin(
  target: ImportTarget,
  given: unknown,
  { confirmImport, readFile }: CodexImportPorts,
): Promise<void> {
  const { forceOverwrite, accountId } = parseCodexImportOptions(given)
  const consent = await confirmImport(target)
  if (consent === 'cooldown') {
    throw failure('consent-cooldown', 'Codex login import was not offered for confirmation')
  }
  if (consent !== 'granted') throw failure('declined', 'Codex login import was declined on the desktop host')

  const [login, mtime] = await Promise.all([
    readFile(join(codexHome(process.env as Environment), 'auth.json')),
    target.request('agent.getAdapterAuthCacheMtime', ['codex', accountId]),
  ])
  if (mtime !== null && typeof mtime !== 'number') {
    throw failure('transport', 'Remote returned an unreadable auth cache timestamp')
  }
  const options = { expectRemoteMtimeBefore: forceOverwrite ? null : mtime }
  await target.request('agent.pushAdapterAuthCache', ['codex', login, options, accountId])
}

export function parseCodexImportOptions(value: unknown): CodexImportOptions {
  if (value == null) return {}
  const fields = recordOf(value)
  const { forceOverwrite, accountId } = fields ?? {}
  const isValid =
    fields &&
    (forceOverwrite === undefined || typeof forceOverwrite === 'boolean') &&
    (accountId === undefined || typeof accountId === 'string')
  if (!isValid) throw failure('transport', 'Invalid Codex login import options')
  return { ...(forceOverwrite !== undefined && { forceOverwrite }), ...(accountId !== undefined && { accountId }) }
}

/** Who has declined so often within this time is left alone for as long. */
const declineWindowMs = 10 * 60_000
const declineThreshold = 3

/** Asks in a dialog of this computer: the page belongs to the machine that would get the login. */
export function codexImportConsent(translate: () => Translator, dialog: Pick<ShellDialogs, 'message'>) {
  const asking = new Set<Page>()
  let declines = 0
  let declinedAt = -Infinity
  let coolUntil = -Infinity

  return async (page: Page, { name }: Pick<ImportTarget, 'name'>): Promise<ImportConsent> => {
    if (asking.has(page)) return 'declined'
    if (Date.now() < coolUntil) return 'cooldown'
    const t = translate()
    const shown = { name: name || t('codexImport.confirm.fallbackTarget') }
    const { window } = page
    asking.add(page)
    const answer = await dialog
      .message(window.visible && !window.minimized ? window : null, {
        type: 'question',
        title: t('codexImport.confirm.title'),
        message: t('codexImport.confirm.message', shown),
        detail: t('codexImport.confirm.detail', shown),
        buttons: [t('codexImport.confirm.confirm'), t('codexImport.confirm.cancel')],
        defaultId: 1,
        cancelId: 1,
      })
      .finally(() => asking.delete(page))
    if (page.destroyed) return 'declined'
    if (answer === 0) {
      declines = 0
      return 'granted'
    }

    const now = Date.now()
    declines = now - declinedAt > declineWindowMs ? 1 : declines + 1
    declinedAt = now
    if (declines >= declineThreshold) {
      declines = 0
      coolUntil = now + declineWindowMs
    }
    return 'declined'
  }
}
