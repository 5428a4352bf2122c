/*
 * Runs the themes folder and the two installers that write through it, one for a host's themes and
 * one for the gallery, against real temporary folders. Each test calls openThemes, which writes
 * the starting files before the store exists, so the first scan finds them and announces nothing.
 * Theme texts come from familyText, so equal arguments give equal texts and equal hashes, while
 * another brand makes another version of the same family. Settings and the gallery's answers are
 * kept in memory.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { createHostThemes } from './host-themes.ts'
import { hashThemeText } from './inspect-theme.ts'
import { createThemeGallery } from './theme-gallery.ts'
import { createUserThemes } from './user-themes.ts'

const themesOf = (ids: string[], brand = '#336699') =>
  ids.map((id) => ({ id, name: id, extends: 'dark', colors: { brand } }))
/**
 * The text is deterministic: the key order is fixed and an absent brand falls through to the
 * default of themesOf. Tests rely on this when they compare whole files or hash a text on its own.
 */
const familyText = (name: string, ids: string[], brand?: string) =>
  JSON.stringify({ schemaVersion: 2, name, themes: themesOf(ids, brand) })

/**
 * Without a trash, replaced and removed files end up in the folder `.removed` inside the themes
 * folder, and readRemoved reads them from there.
 */
function openThemes(files: Files = {}, trash?: Trash) {
  const home = temporaryFolder()
  const folder = join(home.path, 'themes')
  writeFiles(folder, files)
  const { logger } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  const heard = vi.fn<() => void>()
  events.on('user-themes-changed', heard)
  const userThemes = createUserThemes({ folder, trash, events, logger })
  // Runs after a failed test too. The store is disposed first, so that its watch has ended by the
  // time the folder is deleted.
  onTestFinished(() => {
    userThemes.dispose()
    home.remove()
  })
  const settings = new Map<string, string>()
  const hostThemes = createHostThemes({
    userThemes,
    db: {
      // A key that was never set reads as null, since the text 'null' is parsed in its place.
      getSettingParsed: (key) => JSON.parse(settings.get(key) ?? 'null'),
      setSetting: (key, text) => void settings.set(key, text),
    },
  })
  const read = (file: string) => readFileSync(join(folder, file), 'utf8')
  // Throws while nothing has been removed yet, because `.removed` does not exist then. The order
  // is that of the directory, so tests with more than one removed file sort the texts.
  const readRemoved = () => readdirSync(join(folder, '.removed')).map((file) => read(join('.removed', file)))
  return { folder, userThemes, hostThemes, heard, read, readRemoved }
}

// Files are taken in order of name here: a.json keeps the id one, and b.json loses only its own
// theme of that id. Its other theme, two, stays in the list without the colour that was refused,
// so its vars are empty.
test('a broken file, a doubled id or a bad colour costs only itself', async () => {
  const { userThemes } = openThemes({
    'a.json': familyText('A', ['one']),
    'b.json': familyText('B', ['one', 'two'], 'red; } body { display: none'),
    'broken.json': '{\n  "name": ',
    'folder.json/inner.json': '{}',
    'huge.json': ' '.repeat(300_000),
    'notes.txt': 'no theme',
  })
  const { families, errors } = await userThemes.list()
  expect(families.map(({ file, themes }) => [file, themes.map(({ id, vars }) => [id, Object.keys(vars)])])).toEqual([
    ['a.json', [['one', ['brand']]]],
    ['b.json', [['two', []]]],
  ])
  expect(errors).toContainEqual({ file: 'b.json', themeId: 'one', message: 'Theme id "one" is already used by a.json' })
  expect(errors).toContainEqual(expect.objectContaining({ file: 'broken.json', line: 2 }))
  // listEntries also shows the files that give no family, with no name, whereas notes.txt is
  // passed over entirely.
  expect((await userThemes.listEntries()).map(({ file, name, errors: count }) => [file, name, count > 0])).toEqual([
    ['a.json', 'A', false],
    ['b.json', 'B', true],
    ['broken.json', undefined, true],
    ['folder.json', undefined, true],
    ['huge.json', undefined, true],
  ])
})

test('changes by other programs are announced, also after the folder was removed and made again', async () => {
  const { folder, userThemes, heard } = openThemes()
  const names = async () => (await userThemes.list()).families.map(({ name }) => name)
  // Earlier announcements are cleared before the change, so a call that is counted belongs to this
  // step. The event and the names are compared in one array and polled together, for up to 20
  // seconds, because the watcher reports at a time of its own.
  async function expectAfter(change: () => void, expected: string[]) {
    heard.mockClear()
    change()
    await vi.waitFor(async () => expect([heard.mock.calls.length > 0, await names()]).toEqual([true, expected]), 20_000)
  }
  const put = (name: string) => writeFileSync(join(folder, 'a.json'), familyText(name, ['one']))
  // This first list also starts the watch and sets the state to compare with. Without it, the
  // first file would be found by the first scan, which emits no event.
  expect(await names()).toEqual([])
  await expectAfter(() => put('First'), ['First'])
  await expectAfter(() => rmSync(folder, { recursive: true }), [])
  // mkdirSync fails if the folder exists, so this step also shows that the back end did not make
  // it again by itself after the removal.
  await expectAfter(() => (mkdirSync(folder), put('Back')), ['Back'])
  await expectAfter(() => put('Edited'), ['Edited'])
  // The same files give the same fingerprint, so reading the folder again must stay silent.
  heard.mockClear()
  await userThemes.rescan()
  expect(heard).not.toHaveBeenCalled()
})

// Each row is stopped by another check of save. "Harbor!" becomes harbor.json, which must count as
// the existing Harbor.json despite the capital. "!!" holds no letter or digit to make a name of.
// In the last row, 199 files and Harbor.json make 200, and a further one is refused.
test.each([
  { input: { text: '{' }, code: 'THEME_FILE_INVALID' },
  { input: { text: familyText('New', ['new']), file: '../out.json' }, code: 'THEME_FILE_INVALID' },
  { input: { text: familyText('New', ['one']) }, code: 'THEME_FILE_INVALID' },
  { input: { text: familyText('Harbor!', ['new']) }, code: 'THEME_FILE_EXISTS' },
  { input: { text: familyText('!!', ['new']) }, code: 'THEME_FILE_NAME_NEEDED' },
  { input: { text: familyText('New', ['new']) }, code: 'THEME_FOLDER_FULL', others: 199 },
])('saving is refused with $code', async ({ input, code, others = 0 }) => {
  const { userThemes, folder } = openThemes({
    'Harbor.json': familyText('Harbor', ['one']),
    ...Object.fromEntries(Array.from({ length: others }, (_, at) => [`${at}.json`, '{}'])),
  })
  await expect(userThemes.save(input)).rejects.toMatchObject({ code })
  // The number of files is unchanged, so a refused save has left nothing behind in the folder.
  expect(readdirSync(folder)).toHaveLength(1 + others)
})

test('a file that is replaced or removed is never lost', async () => {
  const [old, next] = [familyText('Harbor', ['one']), familyText('Harbor', ['one'], '#000000')]
  // This trash moves nothing and reports a failure. The save must then fail with that message and
  // leave the old text where it was.
  const refusing = openThemes({ 'harbor.json': old }, async () => ({ moved: 0, failure: 'The trash is full' }))
  await expect(refusing.userThemes.save({ text: next, replace: true })).rejects.toThrow('The trash is full')
  expect([readdirSync(refusing.folder), refusing.read('harbor.json')]).toEqual([['harbor.json'], old])

  const { userThemes, readRemoved } = openThemes({ 'harbor.json': old })
  expect(await userThemes.save({ text: next, replace: true })).toMatchObject({ file: 'harbor.json', replaced: true })
  await userThemes.trashFile('harbor.json')
  expect([(await userThemes.list()).families, readRemoved().sort()]).toEqual([[], [old, next].sort()])
})

test("a host's theme follows its host until somebody edits it here", async () => {
  const stranger = familyText('Stranger', ['other', 'more'])
  const { hostThemes, folder, read, readRemoved } = openThemes({ 'sea.json': stranger })
  const version = (brand: string, ids = ['sea']) => familyText('Sea', ids, brand)
  const install = (text: string, options = {}) => hostThemes.install(text, 'sea.json', options)
  const file = 'sea-2.json'

  // With `follow`, only a theme that was installed before is updated, so the first attempt does
  // nothing.
  expect(await install(version('#000001'), { follow: true })).toEqual({ status: 'skipped' })
  expect(await install(version('#000001'))).toEqual({ status: 'installed', file })
  expect(await install(version('#000001'))).toEqual({ status: 'unchanged', file })
  // The id other belongs to sea.json, and `replace` does not help against an id that another file
  // uses.
  expect(await install(version('#000002', ['sea', 'other']), { replace: true })).toMatchObject({ status: 'clash' })
  expect(await install(version('#000002'), { follow: true })).toEqual({ status: 'installed', file })
  expect(await hostThemes.list()).toEqual([file])

  const edited = version('#ffffff')
  // From here on the text on the disk differs from what was installed. Following skips it, a plain
  // install reports that it exists, and only `replace` overwrites it.
  writeFileSync(join(folder, file), edited)
  expect(await install(version('#000003'), { follow: true })).toEqual({ status: 'skipped' })
  expect(await install(version('#000003'))).toEqual({ status: 'exists', file })
  expect(await install(version('#000003'), { replace: true })).toEqual({ status: 'installed', file })
  // Only the edited text was kept. The version with #000001 was overwritten without a copy, since
  // the host can supply it again.
  expect([read('sea.json'), readRemoved()]).toEqual([stranger, [edited]])

  // Adopting needs the hash of the text that is in the file now, so the hash of another text is
  // answered with false.
  expect(await hostThemes.adopt({ file: 'sea.json', contentHash: hashThemeText(edited) })).toBe(false)
  expect(await hostThemes.adopt({ file: 'sea.json', contentHash: hashThemeText(stranger) })).toBe(true)
  expect(await hostThemes.list()).toEqual([file, 'sea.json'])
  expect(await hostThemes.install(stranger, '../sea.json', {})).toMatchObject({ status: 'invalid' })
})

test('the gallery installs only the file that it lists, and updates an earlier version in place', async () => {
  const [earlier, current] = [familyText('Sea', ['sea']), familyText('Sea', ['sea'], '#000000')]
  const { userThemes, read } = openThemes({ 'my-sea.json': earlier })
  const entry = { name: 'Sea', sha256: hashThemeText(current), schemaVersion: 2, themes: themesOf(['sea']) }
  const families = [
    { ...entry, slug: 'sea', versions: { '1.0': hashThemeText(earlier) } },
    { ...entry, slug: 'future', schemaVersion: 3 },
    { ...entry, slug: '../escape' },
  ]
  let served = familyText('Tampered', ['sea'])
  const fetch = vi.fn<(url: unknown) => Promise<Response>>(async (url) =>
    url === 'https://gallery.test/index.json' ? Response.json({ families }) : new Response(served),
  )
  expect(await createThemeGallery({ address: '', fetch, userThemes }).getGallery()).toEqual([])
  expect(fetch).not.toHaveBeenCalled()

  const gallery = createThemeGallery({ address: 'https://gallery.test', fetch, userThemes })
  // toMatchObject also compares the length of an array, so this shows that the entry with a path
  // as its slug was dropped.
  expect(await gallery.getGallery()).toMatchObject([
    { slug: 'sea', themes: [{ id: 'sea', polarity: 'dark' }] },
    { slug: 'future', needsNewerOrvane: true },
  ])
  expect(await gallery.install('future')).toEqual({ status: 'needs-newer' })
  // The served text is a valid family, but its hash differs from the listed sha256, so the
  // existing file must stay as it is.
  await expect(gallery.install('sea')).rejects.toThrow('not the one that the gallery lists')
  expect(read('my-sea.json')).toBe(earlier)
  served = current
  expect(await gallery.install('sea')).toEqual({ status: 'installed', file: 'my-sea.json' })
  expect(read('my-sea.json')).toBe(current)
})
