/*
 * Tests the channels that pages call on the desktop, and some helpers beside them, with fake
 * dialogs and services in place of the real ones. `callerOf` calls a channel with a page as its
 * first argument and turns a synchronous throw into a rejection, so every refusal can be expected
 * in the same way. File tests work in temporary folders that are removed at the end of their test.
 * The tests share one window, whose page events stand for what happens in the document.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, onTestFinished, test, vi } from 'vitest'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { elementBoxFromBoxModel } from '#platform/chromium/element-box.ts'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import type { Dialogs } from '#platform/dialogs.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createTestWindow } from '../windows/testing/test-window.ts'
import type { NativeChannels } from './channels.ts'
import { createFileChoices } from './chosen-files.ts'
import { createFileSaves } from './file-saves.ts'
import { createLogChannels } from './logs.ts'
import { parseSshPromptReply } from './ssh-prompt-reply.ts'
import { createStoredTextChannels } from './stored-texts.ts'
import { themeBootProvider } from './theme-boot.ts'
import { createThemeChannels, type ThemeServices } from './themes.ts'
import { createVoiceRuntimeChannels, type VoiceRuntime } from './voice-runtime.ts'
import { toWslUncPath } from './wsl-path.ts'

const window = createTestWindow()

/** Calls a channel as the window's page does. */
const callerOf =
  (channels: NativeChannels, { page } = window) =>
  (channel: string, ...args: unknown[]) =>
    Promise.try(() => channels[channel]!(page, ...args))

test('windows of any machine use the settings of this device, and no others', async () => {
  using test = openTestDatabase()
  const { database: db } = test
  // Writes go straight to the test database, so the checks below can read them back at once.
  const settingsWriter = {
    set: (key: string, text: string) => db.setSetting(key, text),
    delete: (key: string) => void db.deleteSetting(key),
  }
  const call = callerOf(createStoredTextChannels({ db, settingsWriter }))
  // A key that is no local preference: it must be neither listed, changed nor cleared through
  // these channels.
  db.setSetting('secret', '"x"')

  await call('native:preferences:set', 'themeMode', '"dark"')
  await call('native:preferences:set', 'markdown.view', '"source"')
  // The page sends JSON text, but this setting is stored as the plain word; `get-all` puts the
  // quotes back.
  expect(db.getSetting('themeMode')).toBe('dark')
  expect(await call('native:preferences:get-all')).toEqual([
    { key: 'themeMode', value: '"dark"' },
    { key: 'markdown.view', value: '"source"' },
  ])
  await expect(call('native:preferences:set', 'secret', '"y"')).rejects.toThrow('Unsupported local preference')
  await expect(call('native:preferences:set', 'themeMode', '"neon"')).rejects.toThrow('Invalid value for themeMode')
  await call('native:preferences:clear', 'themeMode')
  await expect(call('native:preferences:clear', 'secret')).rejects.toThrow('Unsupported local preference')
  // Clearing took the preference away, while the refused calls left the other key as it was.
  expect([db.getSetting('themeMode'), db.getSetting('secret')]).toEqual([undefined, '"x"'])

  // Each `ä` takes two bytes in UTF-8, so 8192 of them are exactly the 16384 that are allowed, and
  // one more `a` is too much. A limit on characters would let both through.
  const longest = 'ä'.repeat(8 * 1024)
  await call('native:onboarding:set-setting', 'onboarding.welcomedAt', longest)
  // `secret` and `markdown.view` are still in the table, so this also shows that other settings
  // are filtered out.
  expect(await call('native:onboarding:get-settings')).toEqual([{ key: 'onboarding.welcomedAt', value: longest }])
  await expect(call('native:onboarding:set-setting', 'onboarding.welcomedAt', `${longest}a`)).rejects.toThrow(
    'Invalid host onboarding setting value',
  )
  await expect(call('native:onboarding:set-setting', 'themeMode', 'dark')).rejects.toThrow(
    'Unsupported host onboarding setting',
  )
})

test('a document reads the files that the person chose in it, and nothing else', async () => {
  using folder = temporaryFolder({ 'chosen.txt': 'a', 'dropped.png': 'b', 'secret.txt': 'c' })
  const path = (name: string) => join(folder.path, name)
  // The fake dialog answers with the folder when asked for folders, and with the one file
  // otherwise.
  const open = vi.fn<Dialogs['open']>(async (_window, { folders }) => [folders ? folder.path : path('chosen.txt')])
  let created: (window: ShellWindow) => void = () => {}
  const shell = { dialog: { open }, onWindowCreated: (hear: never) => (created = hear) } as unknown as Shell
  const call = callerOf(createFileChoices(shell).channels)
  // The choices hear of windows through this callback, so it has to run before the page's events
  // can count.
  created(window)
  const read = (name: string) => call('native:local:read-file', path(name))

  // The same path is refused here and read further down; only the dialog's answer in between makes
  // the difference.
  await expect(read('chosen.txt')).rejects.toThrow('not chosen here')
  expect(await call('native:dialog:open-file')).toBe(path('chosen.txt'))
  expect(await call('native:dialog:open-directory', '/home')).toBe(folder.path)
  expect(open.mock.lastCall![1]).toEqual({ folders: true, defaultPath: '/home' })
  // A file given to the page directly counts as chosen, without a dialog.
  window.page.events.emit('fileGiven', path('dropped.png'))
  expect(await read('chosen.txt')).toMatchObject({ name: 'chosen.txt', mimeType: 'text/plain' })
  expect(await read('dropped.png')).toMatchObject({ bytes: Buffer.from('b') })
  // `secret.txt` lies in the folder that was chosen above, yet choosing a folder does not open the
  // files in it to `read-file`.
  await expect(read('secret.txt')).rejects.toThrow('not chosen here')

  // Once the page commits another document, the choices made in the earlier one are forgotten.
  window.page.events.emit('committed', window.page.url, false)
  await expect(read('chosen.txt')).rejects.toThrow('not chosen here')
})

test('a download takes its place when all of it is there, and leaves nothing behind otherwise', async () => {
  using folder = temporaryFolder()
  // The fake dialog accepts the proposed name but stays in the temporary folder.
  const save = vi.fn<Dialogs['save']>(async (_window, { defaultPath }) => join(folder.path, basename(defaultPath!)))
  const shell = { dialog: { save }, app: { path: () => folder.path } } as unknown as Shell
  const channels = createFileSaves(shell)
  const call = callerOf(channels)
  const files = () => readdirSync(folder.path)

  // The name comes from the page, so its folders are cut off before it is proposed: `../../a.txt`
  // becomes `a.txt` in the downloads folder.
  expect(await call('native:files:save-file', '../../a.txt', Buffer.from('whole'))).toBe('saved')
  expect(save.mock.lastCall![1].defaultPath).toBe(join(folder.path, 'a.txt'))
  // The protection holds beyond this test unless it is taken back, so its undo is registered at
  // once.
  onTestFinished(protectOwnFiles([join(folder.path, 'a.txt')]))
  await expect(call('native:files:save-file', 'a.txt', Buffer.from('x'))).rejects.toThrow('own data files')

  const id = await call('native:files:save-begin', 'b.txt')
  // Both chunks are sent without waiting for the first. The second starts at 4, the length of `one
  // `.
  await Promise.all([
    call('native:files:save-chunk', id, 0, Buffer.from('one ')),
    call('native:files:save-chunk', id, 4, Buffer.from('two')),
  ])
  // Seven bytes have arrived, so a chunk that claims to start at 5 does not fit the end of the
  // file.
  await expect(call('native:files:save-chunk', id, 5, Buffer.from('x'))).rejects.toThrow('missing')
  // Another window's page knows the id but cannot finish the download; for it, that download does
  // not exist.
  const stranger = callerOf(channels, createTestWindow())
  await expect(stranger('native:files:save-end', id, true, 7)).rejects.toThrow('over')
  // Until the end is confirmed, nothing stands under the final name.
  expect(files()).not.toContain('b.txt')
  // The failed attempts above did not spoil the download. The total of 7 is 4 bytes and 3 bytes.
  expect(await call('native:files:save-end', id, true, 7)).toBe('saved')
  expect(readFileSync(join(folder.path, 'b.txt'), 'utf8')).toBe('one two')

  // Five bytes are announced and none were sent, so the download fails and must leave no file.
  const short = await call('native:files:save-begin', 'c.txt')
  await expect(call('native:files:save-end', short, true, 5)).rejects.toThrow('missing')
  expect(await call('native:files:save-end', await call('native:files:save-begin', 'd.txt'), false, 0)).toBe('canceled')
  // This one is left open on purpose: the page's next commit has to end it.
  await call('native:files:save-begin', 'e.txt')
  window.page.events.emit('committed', window.page.url, false)
  // Cleaning up runs after the event, so the folder is polled. The exact list also proves that
  // `c.txt`, `d.txt` and `e.txt` left no partial files.
  await vi.waitFor(() => expect(files()).toEqual(['a.txt', 'b.txt']))

  // From here on the person closes the dialog without picking a place.
  save.mockResolvedValue(null)
  expect(await call('native:files:save-file', 'f', Buffer.from(''))).toBe('canceled')
  expect(await call('native:files:save-begin', 'f')).toBeUndefined()
})

// Each row has one argument of the wrong type, and each channel names its own kind of request in
// the error.
test.each([
  ['native:files:save-file', ['a', 'text'], 'Invalid file save request'],
  ['native:files:save-begin', [5], 'Invalid download request'],
  ['native:files:save-chunk', ['id', 'x', Buffer.from('')], 'Invalid download chunk'],
  ['native:files:save-end', ['id', 'yes', 1], 'Invalid download outcome'],
])('%s refuses what it cannot read', async (channel, args, message) => {
  // The dialog would answer null, which counts as canceled, so a rejection can only come from the
  // check of the arguments.
  const call = callerOf(createFileSaves({ dialog: { save: async () => null } } as unknown as Shell))
  await expect(call(channel, ...args)).rejects.toThrow(new TypeError(message))
})

test('logs are saved where the person says, those of another machine with them', async () => {
  using folder = temporaryFolder()
  const save = vi.fn<Dialogs['save']>(async () => join(folder.path, 'logs.zip'))
  const shell = { dialog: { save }, app: { path: () => folder.path } } as unknown as Shell
  const logger = { ...createTestLogger(), getLogPath: () => join(folder.path, 'own.log') }
  writeFileSync(logger.getLogPath(), 'ours')
  const program = { version: '2.0.0', channel: 'stable' }
  const call = callerOf(createLogChannels({ shell, logger, program, machineNameOf: () => '../The far one' }))
  // The second entry would land outside the folder when unpacked, so it must not reach the bundle.
  const theirs = zipSync({ 'far.log': strToU8('theirs'), '../.profile': strToU8('evil') })
  expect(await call('native:logs:save-bundle', { base64: Buffer.from(theirs).toString('base64') })).toBe('saved')
  const read = () => {
    const files = unzipSync(readFileSync(join(folder.path, 'logs.zip')))
    return Object.fromEntries(Object.entries(files).map(([name, content]) => [name, strFromU8(content)]))
  }
  // The comparison covers all entries, so it fails if `../.profile` turns up under any name.
  expect(read()).toEqual({
    'about.txt': expect.stringContaining('Role: desktop app') as string,
    'own.log': 'ours',
    'remote/far.log': 'theirs',
  })
  // The machine is called `../The far one`; only its words are left in the proposed name.
  expect(save.mock.lastCall![1]).toMatchObject({
    defaultPath: expect.stringMatching(/orvane-logs-The-far-one-[\dT-]+\.zip$/) as string,
    filters: [{ name: 'Zip', extensions: ['zip'] }],
  })
  // A machine that could not make a package sends its reason, which takes the place of its logs.
  await call('native:logs:save-bundle', { error: 'The machine is away' })
  expect(read()).toMatchObject({ 'remote/error.txt': 'The machine is away' })
  save.mockResolvedValue(null)
  expect(await call('native:logs:save-bundle')).toBe('canceled')
})

test('theme files are named before their folder is touched', async () => {
  // Only `a.json` has a text; any other file is found unreadable.
  const inspect = vi.fn<(file: string) => Promise<{ text?: string }>>(async (file) =>
    file === 'a.json' ? { text: '{}' } : {},
  )
  const onAdopted = vi.fn<() => void>()
  const themes = {
    userThemes: { inspect, ensureFolder: async () => '/themes' },
    themeGallery: { install: async (...args: unknown[]) => args },
    hostThemes: { adopt: async (theme: unknown) => theme },
    onAdopted,
  } as unknown as ThemeServices
  // This opener always reports a failure, which `open-folder` has to turn into an error.
  const call = callerOf(createThemeChannels(themes, { path: async (path) => `${path} is gone` }))
  expect(await call('native:themes:read', 'a.json')).toBe('{}')
  await expect(call('native:themes:read', 'b.json')).rejects.toThrow('The theme file could not be read')
  for (const channel of ['read', 'trash'])
    await expect(call(`native:themes:${channel}`, '../a.json')).rejects.toThrow('Invalid theme file name')
  // The rows are a slug that is a path, options that are no object, and a `replace` that is no
  // boolean.
  for (const args of [['../a'], ['a', 'replace'], ['a', { replace: 1 }]])
    await expect(call('native:themes:install-gallery', ...args)).rejects.toThrow('Invalid gallery install')
  // Without options an installed theme is not replaced.
  expect(await call('native:themes:install-gallery', 'harbor')).toEqual(['harbor', { replace: false }])
  await expect(call('native:themes:open-folder')).rejects.toThrow('/themes is gone')
  // The two calls are those for `a.json` and `b.json`; the refused names never got as far as the
  // folder.
  expect(inspect).toHaveBeenCalledTimes(2)
  // The fake `adopt` returns what it is given, so only the second round counts as adopted and is
  // announced.
  for (const result of [false, true]) await call('native:themes:adopt-for-host', result)
  expect(onAdopted).toHaveBeenCalledTimes(1)
})

test('every window hears of another speech model, once that is stored', async () => {
  // Stored values and sent events go into one list, so their order shows that each event follows
  // its storing.
  const done: unknown[] = []
  const runtime = {
    setActiveModel: async (model: unknown) => done.push(model),
    setGpuProfile: async (profile: unknown) => done.push(profile),
  } as unknown as VoiceRuntime
  const call = callerOf(createVoiceRuntimeChannels(runtime, (event) => done.push(event)))
  await call('native:voice-runtime:set-active-model', 'tiny')
  await call('native:voice-runtime:set-gpu-profile', {
    backend: 'webgpu',
    extra: 1,
    fingerprint: { vendor: 'v', x: 1 },
  })
  expect(done).toMatchObject(['tiny', 'voice-runtime:model-changed', {}, 'voice-runtime:gpu-profile-changed'])
  // Unknown fields such as `extra` and `x` are dropped, and missing candidates become an empty
  // list.
  expect(JSON.stringify(done[2])).toBe('{"fingerprint":{"vendor":"v"},"backend":"webgpu","candidates":[]}')
})

const blob = (id: string) => ({ v: 1, id, baseClass: 'light', vars: {}, boot: {} }) as never

test('the first frame gets the theme of the settings, and waits for one of the person’s own', async () => {
  const settings = new Map([['themeMode', 'sand']])
  // Every call for a listing waits here, so the test can settle them in an order of its own.
  const listings: PromiseWithResolvers<never[]>[] = []
  let settingsChanged = () => {}
  let themesChanged = () => {}
  const lines: string[] = []
  const provider = themeBootProvider({
    readSetting: (key) => settings.get(key),
    listUserThemes: () => {
      const listing = Promise.withResolvers<never[]>()
      listings.push(listing)
      return listing.promise
    },
    shippedThemeIds: ['coral'],
    onSettingsChanged: (listener) => ((settingsChanged = listener), () => {}),
    onListed() {},
    onUserThemesChanged: (listener) => ((themesChanged = listener), () => {}),
    logger: createTestLogger(lines),
  })
  let isReady = false
  // `sand` is neither built in nor shipped, so this call waits for a listing; the next one gives
  // up after 10 ms.
  void provider.ready(60_000).then(() => (isReady = true))
  await provider.ready(10)
  expect([provider.current(), isReady]).toEqual([undefined, false])
  // Every page brings `coral` along, so `ready` returns although no listing has finished.
  settings.set('themeMode', 'coral')
  await provider.ready(60_000)
  settings.set('themeMode', 'sand')

  // The latest listing counts, whatever comes after it.
  themesChanged()
  // A failed listing also ends the wait; otherwise the first frame would hang on a folder that
  // cannot be read.
  listings[1]!.reject(new Error('no folder'))
  await vi.waitFor(() => expect(isReady).toBe(true))
  // The first listing was overtaken by the second, so its late answer changes nothing.
  listings[0]!.resolve([blob('sand')])
  // Asking for the theme after a failure also starts another listing, the third one counted below.
  expect(provider.current()).toEqual({ themeMode: 'sand', themeBlobs: '{}' })
  expect(lines).toMatchObject([expect.stringContaining('themes folder not listed')])
  expect(listings).toHaveLength(3)
  // Only themes that a setting names go into the record, so `unused` is left out.
  listings[2]!.resolve([blob('sand'), blob('unused')])
  await vi.waitFor(() => expect(Object.keys(JSON.parse(provider.current()!.themeBlobs!) as object)).toEqual(['sand']))
  // The system is dark, but the chosen theme is a light one, and the slot follows the theme.
  expect(provider.onScreen(true)).toEqual({ id: 'sand', slot: 'light' })

  settings.set('themeMode', 'system')
  // The record is cached, so a new setting shows only after its change was announced.
  expect(provider.current()?.themeMode).toBe('sand')
  settingsChanged()
  expect(provider.current()?.themeMode).toBe('system')
  expect(provider.onScreen(true)).toEqual({ id: 'dark', slot: 'dark' })
})

/**
 * A prompt that offers nothing extra; the rows below add single choices to it.
 */
const prompt = { canSkipKey: false, canRemember: false }

// Skipping the key needs a prompt that offers it, while an unoffered `remember` is only turned
// off. A line break in the answer, a missing `remember` or a reply that is no object makes the
// whole reply invalid.
test.each([
  [{ type: 'cancel' }, {}, { type: 'cancel' }],
  [{ type: 'skip-key' }, {}, undefined],
  [{ type: 'skip-key' }, { canSkipKey: true }, { type: 'skip-key' }],
  [{ type: 'submit', value: 'x', remember: true }, {}, { type: 'submit', value: 'x', remember: false }],
  [
    { type: 'submit', value: 'x', remember: true },
    { canRemember: true },
    { type: 'submit', value: 'x', remember: true },
  ],
  [{ type: 'submit', value: 'a\nb', remember: false }, {}, undefined],
  [{ type: 'submit', value: 'x' }, {}, undefined],
  ['cancel', {}, undefined],
])('the reply %j to a prompt with %j is %j', (reply, allowed, expected) => {
  expect(parseSshPromptReply(reply, { ...prompt, ...allowed })).toEqual(expected)
})

test('Windows finds files of a Linux distribution, and no way around it', () => {
  expect(toWslUncPath('Ubuntu', '/home/a')).toBe('\\\\wsl$\\Ubuntu\\home\\a')
  // Both a parent step and a backslash, which Windows reads as a separator, could lead to another
  // place than the path shows.
  for (const path of ['/home/../etc', '/a\\b']) expect(() => toWslUncPath('Ubuntu', path)).toThrow('refusing path')
  expect(() => toWslUncPath('Ubuntu', 'home')).toThrow('expected an absolute POSIX path, got "home"')
  expect(() => toWslUncPath('', '/home')).toThrow('distro is required')
})

test('an element’s box holds all its corners', () => {
  // Four corners as x and y in turn: x runs from 0 to 110 and y from 20 to 80, which gives a width
  // of 110 and a height of 60.
  const border = [10, 20, 110, 30, 100, 80, 0, 70]
  expect(elementBoxFromBoxModel({ model: { border } })).toEqual({ x: 0, y: 20, width: 110, height: 60 })
  // One list is a number short; the other has the right length but ends in a text.
  for (const wrong of [border.slice(1), [...border.slice(1), 'x']])
    expect(elementBoxFromBoxModel({ model: { border: wrong } })).toBeUndefined()
})
