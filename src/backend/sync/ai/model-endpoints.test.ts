/*
 * Moves one in-memory database between secret stores whose keyring works or fails, and checks what
 * the endpoints report about the stored key each time. The steps build on each other: every store
 * shares the same folder and database, so each one meets what the previous one sealed.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { readMakerServices } from '#backend/foundation/maker-services.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { createSecrets, type KeyringEntry } from '#platform/secrets.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createModelEndpoints } from './model-endpoints.ts'

test('a model is still offered when its key cannot be opened, as in a backup that came to another machine', async () => {
  using folder = temporaryFolder()
  const db = openAppDatabase(':memory:')
  const open = (openKeyring: () => KeyringEntry) =>
    createModelEndpoints({
      db,
      secrets: createSecrets({ folder: folder.path, openKeyring }),
      makerServices: readMakerServices({}),
      getAccessToken: () => null,
      getOrgId: async () => null,
      fetch,
      log: createRecordingLogger().logger,
      onCall() {},
      onError() {},
    })
  const noKeyring = () => {
    throw new Error('no secret service')
  }
  // Lives outside the factory, so every store opened with this keyring finds the password an
  // earlier one saved.
  let password: string | null = null
  const keyring = () => ({ getPassword: () => password, setPassword: (next: string) => void (password = next) })
  // Settings are stored as JSON text, hence the inner quotes. The address must be set before
  // `setKey`, which throws without an origin.
  db.setSetting('agents.modelEndpoint', '"http://localhost/v1"')
  db.setSetting('agents.modelId', '"small"')

  open(noKeyring).setKey('first')
  rmSync(join(folder.path, 'secrets.key'))
  const moved = open(keyring)
  // The lost key reads as no key instead of an error, so the model still resolves, without a
  // token.
  expect([moved.hasKey(), await moved.resolve()]).toMatchObject([false, { model: 'small', userToken: undefined }])

  moved.setKey('second')
  expect(await open(keyring).resolve()).toMatchObject({ userToken: 'second' })
  const locked = open(noKeyring)
  // The sealed key exists but can't be opened: `hasKey` answers true, while `resolve` below passes
  // the error on.
  expect(locked.hasKey()).toBe(true)
  await expect(locked.resolve()).rejects.toThrow('Unlock it')
})
