/*
 * Tries `moveToTrashFolder` with real files. `home` and `env` are passed in, so that the home
 * trash lies in a temporary folder and not in the person's own. The tests then look at both halves
 * of the trash, the things in `files` and their notes in `info`. The last two need a second disk
 * and write to its top folder, so they clear away there what they made.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { moveToTrashFolder } from './trash.ts'

let home: string
// Vitest runs the returned function after each test, so every test starts with an empty home.
beforeEach(() => {
  const temporary = temporaryFolder()
  home = temporary.path
  return () => temporary.remove()
})

test('a thing in the trash can be put back: its name, place and time are noted', async () => {
  // Months count from 0, so this is January. The note has local time, which makes the expected
  // text hold in every time zone.
  const now = new Date(2026, 0, 2, 3, 4, 5)
  const path = join(home, 'a #1 ö%.txt')
  for (const text of ['first', 'second']) {
    writeFileSync(path, text)
    await moveToTrashFolder([path], { home, env: {}, now })
  }
  const trash = join(home, '.local/share/Trash')
  expect(existsSync(path)).toBe(false)
  // The second call starts counting anew, finds the plain name taken and goes on to 2. The number
  // stands before the ending, so the file keeps its type.
  expect(readdirSync(join(trash, 'files')).toSorted()).toEqual(['a #1 ö%.2.txt', 'a #1 ö%.txt'])
  expect(readFileSync(join(trash, 'files/a #1 ö%.2.txt'), 'utf8')).toBe('second')
  const note = readFileSync(join(trash, 'info/a #1 ö%.txt.trashinfo'), 'utf8')
  expect(note).toBe(
    `[Trash Info]\nPath=${encodeURI(home)}/a%20%231%20%C3%B6%25.txt\nDeletionDate=2026-01-02T03:04:05\n`,
  )
})

test('what lies in the trash without a note is not replaced', async () => {
  const trash = join(home, '.local/share/Trash')
  // With no note for the old file, the new note could be written under the plain name, and the
  // rename would then replace `old`. Only the look into `files` prevents that.
  writeFiles(home, { 'notes.txt': 'new', '.local/share/Trash/files/notes.txt': 'old' })
  expect(await moveToTrashFolder([join(home, 'notes.txt')], { home, env: {} })).toEqual({ moved: 1 })
  expect(readFileSync(join(trash, 'files/notes.txt'), 'utf8')).toBe('old')
  expect(readFileSync(join(trash, 'files/notes.2.txt'), 'utf8')).toBe('new')
})

test('a folder goes as a whole, and a missing file leaves no note behind', async () => {
  const env = { XDG_DATA_HOME: join(home, 'data') }
  mkdirSync(join(home, 'project/deep'), { recursive: true })
  writeFileSync(join(home, 'project/deep/file'), 'x')
  await moveToTrashFolder([join(home, 'project')], { home, env })
  expect(existsSync(join(home, 'data/Trash/files/project/deep/file'))).toBe(true)

  writeFileSync(join(home, 'first'), '')
  writeFileSync(join(home, 'later'), '')
  // All three fall into one batch, so the note for `later` is already written when `nothing` fails
  // at `lstat`. `first` has been moved by then; the note of `later` has to go again.
  const paths = ['first', 'nothing', 'later'].map((name) => join(home, name))
  expect(await moveToTrashFolder(paths, { home, env })).toEqual({
    moved: 1,
    failure: expect.stringContaining('ENOENT'),
  })
  expect(existsSync(join(home, 'later'))).toBe(true)
  expect(readdirSync(join(home, 'data/Trash/info')).toSorted()).toEqual(['first.trashinfo', 'project.trashinfo'])
})

test('a project has thousands of files with one name, and none keeps the next one waiting', async () => {
  // Remembering the last number tried gives each file a free name at once. If each began at 1
  // again, the 1500 files would take 1 + 2 + … + 1500 = 1,125,750 tries.
  const files = Array.from({ length: 1500 }, (_, at) => [`${at}/index.ts`, `${at}`])
  writeFiles(home, Object.fromEntries(files))
  const paths = files.map(([name]) => join(home, name!))
  expect(await moveToTrashFolder(paths, { home, env: {} })).toEqual({ moved: 1500 })
})

const otherDisk = '/dev/shm'
/**
 * A rename works only within one device, so the two device numbers tell whether there is another
 * disk to test with.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev
test.runIf(hasOtherDisk)('another disk has a trash of its own, with places as seen from there', async () => {
  const folder = mkdtempSync(join(otherDisk, 'orvane-'))
  const trash = join(otherDisk, `.Trash-${process.getuid?.()}`)
  // This may be a trash that the person already uses, so it is deleted at the end only if the test
  // brought it into being.
  const hadTrash = existsSync(trash)
  try {
    const name = `thrown-${process.pid}`
    writeFileSync(join(folder, name), 'x')
    await moveToTrashFolder([join(folder, name)], { home, env: {} })
    const note = join(trash, `info/${name}.trashinfo`)
    // The path is noted from the top of the disk: `/dev/shm/orvane-x/thrown-1` becomes
    // `orvane-x/thrown-1`. The 1 added to the length drops the slash.
    expect(readFileSync(note, 'utf8')).toContain(`Path=${folder.slice(otherDisk.length + 1)}/${name}\n`)
    expect(existsSync(join(trash, 'files', name))).toBe(true)
    rmSync(note)
    rmSync(join(trash, 'files', name))
  } finally {
    rmSync(folder, { recursive: true })
    if (!hadTrash) rmSync(trash, { recursive: true, force: true })
  }
})

test.runIf(hasOtherDisk)(
  'a folder that can’t be copied to the trash of another disk leaves nothing there',
  async () => {
    const folder = mkdtempSync(join(otherDisk, 'orvane-'))
    // A folder made for this user number still belongs to the real user, so `openDiskTrash` turns
    // it down and the home trash is taken. That lies on another disk, which forces a copy in place
    // of a rename.
    const stranger = 4_000_000 + process.pid
    onTestFinished(() => {
      vi.restoreAllMocks()
      rmSync(folder, { recursive: true })
      rmSync(join(otherDisk, `.Trash-${stranger}`), { recursive: true, force: true })
    })
    // Whose disk this isn't has no trash on it.
    vi.spyOn(process, 'getuid').mockReturnValue(stranger)
    const [project, pipe] = [join(folder, 'project'), join(folder, 'project/pipe')]
    writeFiles(project, { 'a.txt': 'a', 'z.txt': 'z' })
    // `cp` refuses a named pipe, so the copy fails partway through the folder.
    execFileSync('mkfifo', [pipe])
    const move = () => moveToTrashFolder([project], { home, env: {} })
    expect(await move()).toMatchObject({ moved: 0 })
    // The original is deleted only after a complete copy, so nothing is missing from it.
    expect(readdirSync(project)).toEqual(['a.txt', 'pipe', 'z.txt'])
    const trash = join(home, '.local/share/Trash')
    expect([readdirSync(join(trash, 'files')), readdirSync(join(trash, 'info'))]).toEqual([[], []])

    rmSync(pipe)
    expect(await move()).toEqual({ moved: 1 })
    // The failed try left neither thing nor note, so the name is free and the folder isn't called
    // `project.2`.
    expect(readdirSync(join(trash, 'files/project'))).toEqual(['a.txt', 'z.txt'])
  },
)
