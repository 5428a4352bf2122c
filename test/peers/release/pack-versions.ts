/*
 * Packs releases of several versions by running the repository's own release script in temporary
 * copies of its sources. The requested versions are grouped by the sources they want, so that each
 * kind is copied once, gets its `package.json` rewritten before each run, and is deleted before
 * the next kind is copied. The runs share one fresh signing key and one feed address, handed over
 * in the environment.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const checkout = fileURLToPath(new URL('../../../', import.meta.url))
const git = (...args: string[]) => execFileSync('git', args, { cwd: checkout, encoding: 'utf8', maxBuffer: 1e9 })

/** `earlier`: what somebody may have who hasn't updated for a while. */
type Sources = 'earlier' | 'present'

function copySources(which: Sources, copy: string): void {
  mkdirSync(copy, { recursive: true })
  if (which === 'earlier') {
    const archive = `${copy}.tar`
    // Needs at least 500 commits behind HEAD: in a shallower clone git fails and `execFileSync`
    // throws.
    git('archive', '--output', archive, 'HEAD~500')
    execFileSync('tar', ['-xf', archive, '-C', copy])
    rmSync(archive)
    return
  }
  // Tracked files and new ones that aren't ignored, so uncommitted work is packed too. The list
  // ends with a NUL, which leaves an empty last name, and it still holds tracked files deleted
  // from the folder. The filter below drops both.
  const files = git('ls-files', '-co', '--exclude-standard', '-z').split('\0')
  for (const file of files.filter((name) => name && existsSync(join(checkout, name)))) {
    mkdirSync(dirname(join(copy, file)), { recursive: true })
    cpSync(join(checkout, file), join(copy, file))
  }
  symlinkSync(join(checkout, 'node_modules'), join(copy, 'node_modules'))
}

/** Packs sources under several versions, each into a folder named after it, from copies that others don't change meanwhile. */
export function packVersions(folder: string, feed: string, versions: Readonly<Record<string, Sources>>): void {
  const key = join(folder, 'key.pem')
  writeFileSync(key, generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }))
  // With two versions from `present` and one from `earlier`, this makes two copies and three runs.
  for (const [which, named] of Map.groupBy(Object.entries(versions), ([, sources]) => sources)) {
    const copy = join(folder, `${which} sources`)
    copySources(which, copy)
    const facts = JSON.parse(readFileSync(join(copy, 'package.json'), 'utf8')) as object
    for (const [version] of named) {
      writeFileSync(join(copy, 'package.json'), JSON.stringify({ ...facts, version }))
      const env = { ...process.env, ORVANE_RELEASE_KEY: key, ORVANE_UPDATE_FEED_URL: feed }
      const run = spawnSync(process.execPath, ['scripts/run.js', 'release', join(folder, version)], {
        cwd: copy,
        env,
        stdio: 'inherit',
      })
      // The status is null when the run was ended by a signal or couldn't start, and that fails
      // here as well.
      assert.equal(run.status, 0)
    }
    rmSync(copy, { recursive: true })
  }
}
