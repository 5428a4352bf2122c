/*
 * Drives the exchange against a real `sh`, so the listing and writing scripts run as shell code on
 * actual folders. One rig, one host and one clock serve the whole test, and each step builds on
 * the files and state left by the one before. It goes from a machine without servers, through a
 * first listing, to names changed from elsewhere.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openLocalHost } from '#backend/remote/testing/local-host.ts'
import { readProfilesState } from '../state/profiles-state.ts'
import { createTestProfiles, testProfile } from '../testing/test-profiles.ts'
import { createHostRecords } from './host-records.ts'
import { remoteDirNameForServer } from './server-folders.ts'

const [own, far] = ['aaaaaaaaaa', 'farfarfarf']
const config = { id: 'c1', name: 'Box', type: 'ssh', sshHost: 'box' } as const

test.skipIf(process.platform === 'win32')('a machine tells of its profiles, and learns of this one', async () => {
  using host = openLocalHost()
  using rig = createTestProfiles({ profiles: [testProfile(own, 'Ada')] })
  // Each exchange reads the clock once, even one that returns early: the first takes 1000, the
  // second 1001.
  let now = 1000
  const exchangeAs = (current: string | null) =>
    createHostRecords({
      profiles: { ...rig.profiles, current },
      defaultName: () => 'Default',
      runScript: async (_config, script) => (await host.executor.execFile('sh', ['-c', script])).stdout,
      now: () => now++,
    })(config)
  const fileOf = (id: string) => join(host.home, remoteDirNameForServer(id), 'profile.json')
  const read = () => readProfilesState(rig.profiles.root)

  await exchangeAs(null)
  expect(read().hostProfiles).toEqual([])

  // The listing cuts a line at its first space, so `no profile` arrives as the id `no` and must
  // not show up.
  for (const id of [own, far, 'no profile']) mkdirSync(join(fileOf(id), '..'), { recursive: true })
  // A time of 9e15 is ahead of the clock, so it is cut to the exchange's own 1001.
  writeFileSync(fileOf(far), JSON.stringify({ name: "Bo's", color: 'red', updatedAt: 9e15, lastConnectedAt: 5 }))
  await exchangeAs(own)
  expect(read().hostProfiles).toEqual([
    {
      key: 'ssh:box||22',
      target: { type: 'ssh', sshHost: 'box' },
      machine: 'Box',
      seenAt: 1001,
      profiles: [
        { id: own, record: null },
        { id: far, record: { name: "Bo's", color: 'red', updatedAt: 1001, lastConnectedAt: 5 } },
      ],
    },
  ])
  const left = { name: 'Ada', color: null, updatedAt: 1, lastConnectedAt: 1001 }
  expect(JSON.parse(readFileSync(fileOf(own), 'utf8'))).toEqual(left)

  // Another computer has renamed it since, to a name that is free here, and then to one that isn't.
  writeFileSync(fileOf(own), JSON.stringify({ ...left, name: 'Eve', updatedAt: 500 }))
  await exchangeAs(own)
  expect(read().profiles).toMatchObject([{ name: 'Eve', updatedAt: 500 }])
  // 600 beats 500, but `default` counts as taken by the default name `Default`. So Eve stays here,
  // and the newer record stays on the machine.
  writeFileSync(fileOf(own), JSON.stringify({ ...left, name: 'default', updatedAt: 600 }))
  await exchangeAs(own)
  expect(read().profiles).toMatchObject([{ name: 'Eve', updatedAt: 500 }])
  expect(JSON.parse(readFileSync(fileOf(own), 'utf8'))).toMatchObject({ name: 'default', updatedAt: 600 })
})
