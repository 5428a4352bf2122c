/*
 * Builds a big repository quickly by writing its whole history as one text stream for git
 * fast-import.
 */
import { execFileSync } from 'node:child_process'
import { createRepository, type TestRepository } from '../kit/repositories.ts'

const files = 50_000
const commits = 20_000

/**
 * File 1234 becomes area-34/part-234/file-1234.ts. That makes 1000 part folders of 50 files each.
 */
export const largeRepositoryFile = (number: number): string =>
  `area-${number % 50}/part-${number % 1000}/file-${number}.ts`

/** 50,000 files, checked out, and 20,000 commits on `main`. */
export async function createLargeRepository(): Promise<TestRepository> {
  const repository = await createRepository()
  // Git expects the length in bytes, so the text has to stay ASCII for its length to be right.
  const data = (text: string) => `data ${text.length}\n${text}\n`
  const change = (file: number, version: number) =>
    `M 100644 inline ${largeRepositoryFile(file)}\n${data(`export const value${file} = ${version}\n`)}`
  const stream = Array.from({ length: commits }, (_, at) => {
    const changes =
      at === 0
        ? Array.from({ length: files }, (_unused, file) => change(file, 0)).join('')
        : change((at * 7) % files, at)
    const message = data(`Change number ${at}\n\nWith a body that says why it was needed.`)
    return `commit refs/heads/main\ncommitter Ada Lovelace <ada@example.com> ${1_600_000_000 + at * 60} +0000\n${message}${changes}`
  })
  execFileSync('git', ['fast-import', '--quiet', '--force'], { cwd: repository.path, input: stream.join('') })
  // The import fills the object store and moves the branch but leaves index and working tree
  // alone, so this checks the files out.
  await repository.git('reset', '--quiet', '--hard')
  return repository
}
