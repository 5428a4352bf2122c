/*
 * Checks which agents get hooks in their data folder, with and without the switch that takes in
 * every adapter, and that platform hooks are gathered apart from these.
 */
import { expect, test } from 'vitest'
import { adapterPlatformHooks, dataFolderHookTargets } from './hook-targets.ts'
import { openTestBackend } from '../testing/test-backend.ts'

test('hooks go into the data folder of each agent that looks for them there', () => {
  const { folder } = openTestBackend()
  const hooks = (envVar: string, terminalsUseItInDefaultProfile?: boolean) => ({
    dataFolderHooks: { envVar, terminalsUseItInDefaultProfile, hooked: (path: string) => path.endsWith('ready') },
  })
  const adapters = [
    { id: 'plain', hooks: { platform: 'posix' } },
    { id: 'ready', qmClientId: 'ready-cli', ...hooks('READY_HOME', true) },
    { id: 'other', ...hooks('OTHER_HOME') },
    { id: 'nowhere', ...hooks('NOWHERE_HOME', true) },
  ]
  // No folder can be made below /dev/null, which is a device, so 'nowhere' drops out even where
  // every adapter is asked for.
  const folderOf = (id: string) => (id === 'nowhere' ? '/dev/null/x' : `${folder}/${id}`)
  // Its path ends in 'ready', so the hooks count as present and force is false.
  const ready = { client: 'ready-cli', env: { READY_HOME: `${folder}/ready` }, force: false }
  expect(dataFolderHookTargets(adapters, folderOf, false)).toEqual([ready])
  expect(dataFolderHookTargets(adapters, folderOf, true)).toEqual([
    ready,
    { client: 'other', env: { OTHER_HOME: `${folder}/other` }, force: true },
  ])
  expect(adapterPlatformHooks(adapters)).toEqual(['posix'])
})
