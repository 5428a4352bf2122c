/*
 * Unpacks an archive on disk into a folder, with the system's tar for tarballs and fflate for
 * zips. The first failure rejects, and entries written before it stay in the folder for the caller
 * to remove.
 */
import { spawn } from 'node:child_process'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, normalize, resolve, sep } from 'node:path'
import { tarProgram } from '#backend/foundation/processes/windows-system-program.ts'

/** Unpacks by the archive's name. */
export async function extractArchive(archive: string, folder: string): Promise<void> {
  const name = archive.toLowerCase()
  if (name.endsWith('.zip')) return extractZipSafely(archive, folder)
  if (!/\.(tar\.gz|tgz|tar)$/.test(name)) throw new Error(`Unsupported archive format: ${archive}`)
  const child = spawn(tarProgram(), ['-xf', archive, '-C', folder], { stdio: 'inherit', windowsHide: true })
  // A tar that can't be started gives `error`. One ended by a signal exits with null, which counts
  // as a failure too.
  const status = await new Promise((settle, reject) => child.once('error', reject).once('exit', settle))
  if (status !== 0) throw new Error(`Extraction failed (exit ${String(status)})`)
}

/** An entry's name is the packer's, and must lead nowhere but into the folder. */
export async function extractZipSafely(archive: string, folder: string): Promise<void> {
  const { unzipSync } = await import('fflate')
  const destination = resolve(folder)
  for (const [name, content] of Object.entries(unzipSync(await readFile(archive)))) {
    const target = resolve(destination, normalize(name))
    // Without the separator, `/tmp/extract-old/x` would pass as lying in `/tmp/extract`.
    if (!target.startsWith(destination + sep)) throw new Error(`Unsafe zip entry path: ${name}`)
    if (name.endsWith('/')) await mkdir(target, { recursive: true })
    else {
      // A zip may list `bin/qm` without an entry for `bin/`.
      await mkdir(dirname(target), { recursive: true })
      await writeFile(target, content)
    }
  }
}
