import { recordOf, textOf } from '#common/json/read.ts'
import { CancellationError } from '#common/async/cancellation.ts'
import type { Whoami } from '#common/account/account.ts'
import type { AccountChoice, AccountQuestion } from '#common/remote/account-choice.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { callServer } from './call-server.ts'

/** `keep`: the server goes on with the account that it has. */
export type AccountDecision = 'push' | 'keep'

/** `unavailable`: no window could show the question. */
export type AskAccountChoice = (question: AccountQuestion) => Promise<AccountChoice | 'unavailable'>

interface RememberedChoice {
  local: string
  server: string
  choice: 'switch' | 'keep'
}

export interface AccountDeciderOptions {
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  readLocalIdentity: () => Promise<Whoami['user'] | null>
  /** The folder of this profile's servers, below the home folders of hosts. */
  remoteDirName: string
  log: ScopedLogger
}

const choicesKey = 'remote.accountChoices'
const requestMs = 10_000

/** Finds out whose account a server is to work with, when it has another one than this desktop. */
export function createServerAccountDecider({ db, readLocalIdentity, remoteDirName, log }: AccountDeciderOptions) {
  const readChoices = () => recordOf(db.getSettingParsed(choicesKey)) ?? {}

  async function readServerIdentity(binding: RemoteBinding) {
    const state = await callServer(binding, 'app.getAuthState', [], requestMs)
    if (recordOf(await state.json())?.authenticated === false) return 'signed-out' as const
    const answer = await callServer(binding, 'account.whoami', [], requestMs)
    const user = recordOf(recordOf(await answer.json())?.user)
    const [id, email] = [textOf(user?.id), textOf(user?.email)]
    return id && email ? { id, email } : undefined
  }

  return async function decide(binding: RemoteBinding, ask: AskAccountChoice): Promise<AccountDecision> {
    const { id: configId, name } = binding.config
    const key = `${remoteDirName}/${configId}`
    const [local, server] = await Promise.all([
      readLocalIdentity().catch(() => null),
      readServerIdentity(binding).catch(() => undefined),
    ])
    if (server === 'signed-out') return 'push'
    const known = recordOf(readChoices()[key]) as Partial<RememberedChoice> | undefined
    if (!local || !server) {
      if (known?.choice === 'keep') return 'keep'
      log.info('account check skipped: identity unknown', { local: local !== null, server: server !== undefined })
      return 'push'
    }
    if (local.id === server.id) return 'push'
    if (known?.local === local.id && known.server === server.id) return known.choice === 'switch' ? 'push' : 'keep'
    const choice = await ask({ connectionName: name || configId, serverEmail: server.email, localEmail: local.email })
    if (choice === 'cancel') throw new CancellationError()
    if (choice === 'unavailable') {
      log.info('kept the server account: no window could ask', { configId })
      return 'keep'
    }
    const remembered: RememberedChoice = { local: local.id, server: server.id, choice }
    db.setSetting(choicesKey, JSON.stringify({ ...readChoices(), [key]: remembered }))
    return choice === 'switch' ? 'push' : 'keep'
  }
}
