/*
 * Checks how two stores seal agent variables before they reach the settings table, how they open
 * them again, and what a reader gets when one can't be opened. The tests write through a store,
 * look for clear text in the raw setting through `db`, and read back through the same store. Both
 * stores share one database and one cipher, which `openStores` makes anew within the running test,
 * since its clean-up hangs on that test.
 */
import { randomBytes } from 'node:crypto'
import { expect, onTestFinished, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createSecrets } from '#platform/secrets.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { agentWideAuthPrefix, createAgentAuthEnvStore } from './auth-environment.ts'
import { createCustomAgentServerStore } from './custom-agent-store.ts'
import { createSettingsCipher } from './settings-cipher.ts'

function openStores() {
  const stored = openTestDatabase()
  const folder = temporaryFolder()
  const password = randomBytes(32).toString('base64')
  const keyring = { getPassword: () => password, setPassword() {} }
  const cipher = createSettingsCipher(createSecrets({ folder: folder.path, openKeyring: () => keyring }))
  const { logger, lines } = createRecordingLogger()
  onTestFinished(() => {
    stored[Symbol.dispose]()
    folder.remove()
  })
  const { database: db } = stored
  return {
    db,
    lines,
    authEnv: createAgentAuthEnvStore({ db, cipher, logger }),
    customAgents: createCustomAgentServerStore({ db, cipher, logger }),
  }
}

const open = (variables: Record<string, string>) => ({ is: 'open', variables })
const agent = { id: 'a', name: 'A', command: 'a', args: [], env: { KEY: 'secret', EMPTY: '' }, kind: 'acp' as const }

test('what was stored in the clear is sealed, and opens to the same', () => {
  const { db, customAgents } = openStores()
  db.setSetting(customAgentsKey, JSON.stringify([agent]))
  expect(customAgents.list()).toEqual([agent])
  customAgents.migrate()
  expect(db.getSetting(customAgentsKey)).not.toContain('secret')
  expect(customAgents.list()).toEqual([agent])
  // The second run must find nothing to do: if it sealed the sealed text once more, `list` would
  // return sealed text instead of `secret`.
  const sealed = db.getSetting(customAgentsKey)
  customAgents.migrate()
  expect(db.getSetting(customAgentsKey)).toBe(sealed)
})

test('a page sends sealed values back, renames them, and adds new ones', () => {
  const { db, customAgents } = openStores()
  const write = (agents: object[]) => db.setSetting(customAgentsKey, customAgents.prepareWrite(JSON.stringify(agents)))
  write([agent])
  const [shown] = JSON.parse(db.getSetting(customAgentsKey)!) as [typeof agent]
  // RENAMED carries the sealed text of KEY as a page got it, while NEW is clear text. The store
  // must tell the two apart, or RENAMED would be sealed twice. KEY and EMPTY aren't sent back, so
  // they are gone afterwards.
  write([{ ...agent, env: { RENAMED: shown.env.KEY, NEW: 'more' } }])
  expect(customAgents.list()).toEqual([{ ...agent, env: { RENAMED: 'secret', NEW: 'more' } }])
  expect(customAgents.prepareWrite('[]')).toBe('[]')
})

test('an agent whose variables cannot be opened keeps none of them, and is told of once', () => {
  const { db, customAgents, lines } = openStores()
  const [sealed] = JSON.parse(customAgents.prepareWrite(JSON.stringify([agent]))) as [typeof agent]
  // One bad value closes the agent's whole environment: EMPTY stays as it was sealed, yet `env`
  // comes back empty, and `names` lists KEY alone.
  db.setSetting(customAgentsKey, JSON.stringify([{ ...sealed, env: { ...sealed.env, KEY: 'AAAA' } }]))
  const closed = { ...agent, env: {}, closedEnv: { is: 'lost', names: ['KEY'] } }
  expect([customAgents.list(), customAgents.list()]).toEqual([[closed], [closed]])
  expect(lines.map(({ message }) => message)).toEqual(['failed to open custom agent server env var'])
})

test('the variables of each agent and account are apart', () => {
  const { db, authEnv } = openStores()
  authEnv.set('codex', { KEY: 'default', OLD: 'x' })
  authEnv.set('codex', { KEY: 'named' }, 'account')
  // Near misses of `codex`: this id differs in case alone, the next one begins with the whole id.
  // A loose comparison of keys would mix them up or clear them together.
  authEnv.set('Codex', { KEY: 'other case' })
  authEnv.set('codex.x', { KEY: 'longer id' })
  db.setSetting(`${agentWideAuthPrefix('codex')}login`, '1')
  expect(JSON.stringify(db.getSettings())).not.toMatch(/named|default/)

  // An empty value removes OLD, while KEY, which the call doesn't mention, stays.
  authEnv.set('codex', { OLD: '' })
  expect(authEnv.listNames('codex')).toEqual(['KEY'])
  expect(authEnv.clear('codex', 'account')).toBe(1)
  expect(authEnv.get('codex')).toEqual(open({ KEY: 'default' }))
  authEnv.set('codex', { KEY: 'named' }, 'account')
  // The two are KEY and the `login` setting under the agent-wide prefix. OLD went earlier, and the
  // named account's KEY isn't counted and survives.
  expect(authEnv.clear('codex')).toBe(2)
  expect([authEnv.get('codex'), authEnv.get('codex', 'account')]).toEqual([open({}), open({ KEY: 'named' })])
  expect([authEnv.get('Codex'), authEnv.get('codex.x')]).toEqual([
    open({ KEY: 'other case' }),
    open({ KEY: 'longer id' }),
  ])
})
