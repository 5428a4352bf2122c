import { expect, test } from 'vitest'
import type { Page } from '#platform/page.ts'
import { createProfileChannels } from './profile-channels.ts'
import { createTestProfiles, testProfile } from './testing/test-profiles.ts'

const id = 'aaaaaaaaaa'

test.each([
  ['this computer', { isRemote: false, answer: false }, []],
  ['another machine, when the person agrees', { isRemote: true, answer: true }, []],
  ['another machine, when they do not', { isRemote: true, answer: false }, [id]],
])('a profile is deleted for a page of %s', async (_name, { isRemote, answer }, left) => {
  using rig = createTestProfiles({ profiles: [testProfile(id, 'Ada')] })
  const asked: unknown[] = []
  const channels = createProfileChannels({
    service: rig.service,
    showsRemotePage: () => isRemote,
    async confirmRemoteDelete(_window, ...question) {
      asked.push(question)
      return answer
    },
  })
  const page = { window: {} } as Page
  // The error is reduced to its name, since that is what pages tell it by. A deletion that
  // succeeds gives undefined.
  const outcome = await Promise.try(channels['orvane:profiles:delete']!, page, id, { deleteFolders: true }).catch(
    (err: unknown) => (err as Error).name,
  )
  expect(outcome).toBe(left.length > 0 ? 'RemoteProfileDeleteDeclinedError' : undefined)
  // A local page never reaches the dialog. A remote one is asked about once, with the id and the
  // choice to delete folders.
  expect(asked).toEqual(isRemote ? [[id, true]] : [])
  expect(rig.service.state().entries.map((entry) => entry.id)).toEqual(left)
})

test.each([
  ['create', [{ name: '  ', from: { kind: 'empty' } }], 'Invalid profile name'],
  ['create', [{ name: 'A', color: 'ultraviolet', from: { kind: 'empty' } }], 'Invalid profile colour'],
  ['create', [{ name: 'A', from: { kind: 'copy', profileId: '../../data' } }], 'Invalid profile id'],
  ['update', [id, { tint: 'yes' }], 'Invalid profile change'],
  ['reorder', [id, {}], 'Invalid profile position'],
  ['reorder', [null, { after: id }], 'Invalid profile id'],
])('%s refuses %j', async (action, given, message) => {
  using rig = createTestProfiles()
  const { service } = rig
  const options = { service, showsRemotePage: () => false, confirmRemoteDelete: async () => true }
  const channel = createProfileChannels(options)[`orvane:profiles:${action}`]!
  // These handlers parse before they call the service and throw synchronously. `Promise.try` turns
  // that throw into a rejection, without which `rejects` would never get to see it.
  await expect(Promise.try(channel, {} as Page, ...given)).rejects.toThrow(message)
})
