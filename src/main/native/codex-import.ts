import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { recordOf } from '#common/json/read.ts'
import type { CodexImportOptions } from '#common/remote/remote-bridge.ts'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { RequestName } from '#contract/requests/calls.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { codexHome } from '#backend/agents/adapters/codex/home.ts'
import type { ShellDialogs } from '#platform/dialogs.ts'
import type { Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from './channels.ts'

/** The server that a window shows, on another machine. */
export interface ImportTarget {
  /** What the person calls the connection. */
  name?: string
  /** Makes a request of the contract there, as the desktop. */
  request(method: RequestName, args: readonly unknown[]): Promise<unknown>
}

export type ImportConsent = 'granted' | 'declined' | 'cooldown'

export interface CodexImportPorts {
  confirmImport: (target: ImportTarget) => Promise<ImportConsent>
  readFile: (path: string) => Promise<string>
}

type ImportFailure = 'consent-cooldown' | 'declined' | 'transport' | 'no-login'

const failure = (code: ImportFailure, message: string) => new CodedError(code, message)

export interface CodexImportChannelPorts {
  translate: () => Translator
  dialog: Pick<ShellDialogs, 'message'>
  /** The machine that a window shows; undefined for this computer. */
  targetOf: (window: ShellWindow) => ImportTarget | undefined
}

export function createCodexImportChannel({ translate, dialog, targetOf }: CodexImportChannelPorts): NativeChannels {
  const confirm = codexImportConsent(translate, dialog)
  return {
    async 'native:remote:import-codex-login'(page, options) {
      try {
        const target = targetOf(page.window)
        if (!target) throw failure('transport', 'This window shows no other machine')
        await importCodexLogin(target, options, {
          confirmImport: (asking) => confirm(page, asking),
          readFile: (path) => readFile(path, 'utf8'),
        })
      } catch (err) {
        throw new Error(encodeErrorText(err), { cause: err })
      }
    },
  }
}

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
    // The page belongs to the other machine, which has no business with the path that an error would name.
    readFile(join(codexHome(process.env as Environment), 'auth.json')).catch(() => {
      throw failure('no-login', 'Codex is not signed in on this computer')
    }),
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
