/*
 * Checks which profile `findLinkOwner` names for a link, using real databases for the default
 * profile and one other. The answer is a profile only when the current one lacks the entity and
 * another has it.
 */
import { mkdirSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { databaseOf } from '../profiles/profile-data.ts'
import { profileDataFolder } from '../profiles/profile-folders.ts'
import { createTestProfiles, testProfile } from '../profiles/testing/test-profiles.ts'
import { findLinkOwner } from './link-owner.ts'

const [work, unopened] = ['aaaaaaaaaa', 'bbbbbbbbbb']

test('a link leads to the profile that has what it names, while that one is at work on its data', () => {
  // `unopened` gets no database, so asking it fails; the search must pass over it and still find
  // `work`.
  using rig = createTestProfiles({ profiles: [testProfile(unopened), testProfile(work)] })
  const { root } = rig.profiles
  const folder = profileDataFolder(root, work)
  mkdirSync(folder, { recursive: true })
  const db = openAppDatabase(databaseOf(folder))
  // The database stays open during the lookups, as it would in a running profile.
  onTestFinished(() => db.close())
  rig.db.createTask({ id: 'home', name: 'Home', prompt: '' })
  db.createTask({ id: 'shop', name: 'Shop', prompt: '' })
  const { id: note } = db.addTaskFile({ taskId: 'shop', kind: 'markdown', title: 'Plan', content: '' })

  const { logger } = createRecordingLogger()
  const ownerOf = (current: string | null, link: string) => findLinkOwner({ root, current }, `orvane://${link}`, logger)
  expect(ownerOf(null, 'task/shop')).toEqual({ profileId: work })
  expect(ownerOf(null, `note/${note}`)).toEqual({ profileId: work })
  // A `profileId` of null is the default profile, which differs from undefined, no owner.
  expect(ownerOf(work, 'task/home')).toEqual({ profileId: null })
  // In turn: the current profile has the task, twice, then nobody has it. `settings` below names
  // no entity at all.
  const here = [ownerOf(work, 'task/shop'), ownerOf(null, 'task/home'), ownerOf(null, 'task/gone')]
  expect([...here, ownerOf(null, 'settings')]).toEqual([undefined, undefined, undefined, undefined])
})
